import { isRecord } from './is-record';

/** What data from a file or another program must be like before anything relies on it. */
export type Check = (data: unknown) => boolean;

export const isText: Check = (data) => typeof data === 'string';
export const isNumber: Check = (data) => typeof data === 'number';
export const listOf =
  (isItem: Check): Check =>
  (data) =>
    Array.isArray(data) && data.every(isItem);
export const withFields =
  (fields: Record<string, Check>): Check =>
  (data) =>
    isRecord(data) && Object.entries(fields).every(([name, isField]) => isField(data[name]));
export const orNone =
  (isThere: Check): Check =>
  (data) =>
    data == null || isThere(data);

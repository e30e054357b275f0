import { randomUUID } from 'node:crypto';

export interface FormField {
  name: string;
  value: string;
}

export interface FormFile {
  /** Of the form's field. */
  name: string;
  filename: string;
  contentType: string;
}

/** A name inside quotes: it must end neither them nor its line. */
const quoted = (name: string) =>
  `"${name.replace(/["\r\n]/g, (letter) => `%${letter.charCodeAt(0).toString(16).toUpperCase().padStart(2, '0')}`)}"`;

/** What stands before and after the file's bytes in a multipart/form-data body. */
export function multipartFrame(fields: readonly FormField[], file: FormFile) {
  const boundary = `PelluxForm${randomUUID()}`;
  const part = (...lines: string[]) => `--${boundary}\r\n${lines.join('\r\n')}`;
  const disposition = (name: string) => `Content-Disposition: form-data; name=${quoted(name)}`;
  const head = [
    ...fields.map(({ name, value }) => part(disposition(name), '', `${value}\r\n`)),
    part(
      `${disposition(file.name)}; filename=${quoted(file.filename)}`,
      `Content-Type: ${file.contentType}`,
      '',
      '',
    ),
  ];
  return {
    contentType: `multipart/form-data; boundary=${boundary}`,
    head: Buffer.from(head.join('')),
    tail: Buffer.from(`\r\n--${boundary}--\r\n`),
  };
}

/** For a file that is in memory. */
export function buildMultipartBody(fields: readonly FormField[], file: FormFile & { data: Uint8Array }) {
  const { contentType, head, tail } = multipartFrame(fields, file);
  return { contentType, body: Buffer.concat([head, file.data, tail]) };
}

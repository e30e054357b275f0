/**
 * Types for the plain JavaScript module; null means that no engine was found.
 */
export function canCompileEngine(): boolean;
export function takeFinishedEngine(target: string): string | null;

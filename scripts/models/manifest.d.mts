export interface ModelFile {
  id: string;
  /** Below the checkout. */
  path: string;
  file: string;
  sha256: string;
  /** Without it, its tools don't work. */
  required: boolean;
}

export function readManifest(): ModelFile[];
export function sha256File(file: string): Promise<string>;
export function faultOf(model: Pick<ModelFile, 'file' | 'sha256' | 'id'>): Promise<string | null>;
export function isAmiss(model: Pick<ModelFile, 'required'>, fault: string | null): boolean;

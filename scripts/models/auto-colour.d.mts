/** Known pictures, and what each of them needed. */
export interface Memory {
  reach: number[];
  known: number[][];
  answers: number[][];
}
export type Learnt = Record<'light' | 'tone', Memory>;

export function measurer(): Uint8Array;
export function decider(learnt: Learnt): Uint8Array;
export function make(file: 'colourTables' | 'curves' | 'description' | 'predictor'): Uint8Array | string;

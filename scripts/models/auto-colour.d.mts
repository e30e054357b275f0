/** ln of red and of blue, each against green. */
type Cast = [red: number, blue: number];

export interface PhotoFacts {
  mean: Cast;
  bright: Cast;
  greyish: Cast;
  edges: Cast;
  black: number;
  white: number;
}

type Chain = (...values: number[]) => number;
type Calculation = Record<'add' | 'sub' | 'mul' | 'div' | 'min' | 'max', Chain> & {
  clip(value: number, low: number, high: number): number;
  log(value: number): number;
};

export const TUNED: Readonly<Record<string, number>>;
export const FACTS: readonly (keyof PhotoFacts)[];
export function decide(calculation: Calculation, facts: PhotoFacts, tuned?: typeof TUNED): number[];
export function measurer(): Uint8Array;
export function make(file: 'colourTables' | 'curves' | 'description' | 'predictor'): Uint8Array | string;

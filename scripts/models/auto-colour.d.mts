/** ln of red and of blue, each against green. */
type Cast = [red: number, blue: number];

export interface PhotoFacts {
  mean: Cast;
  bright: Cast;
  greyish: Cast;
  edges: Cast;
  black: number;
  high: number;
  white: number;
}

type Chain = (...values: number[]) => number;
type Calculation = Record<'add' | 'sub' | 'mul' | 'div' | 'min' | 'max', Chain> & {
  clip(value: number, low: number, high: number): number;
  log(value: number): number;
};

type Numbers = Readonly<Record<string, number>>;

export const TUNED: Readonly<Record<'scene' | 'people', Numbers>>;
export const FACTS: readonly (keyof PhotoFacts)[];
export function decide(calculation: Calculation, facts: PhotoFacts, tuned: Numbers): number[];
export function measurer(): Uint8Array;
export function make(file: 'colourTables' | 'curves' | 'description' | 'predictor'): Uint8Array | string;

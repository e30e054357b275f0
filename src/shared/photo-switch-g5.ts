// Only callers from outside the application use this module.

export interface PhotoSwitchScenario {
  id: string;
  expectation: string;
  /** No automatic test covers it yet: to be tried by hand before a release. */
  manual?: true;
}

/** What switching photos has to stand. */
export const PHOTO_SWITCH_G5_SCENARIOS: readonly PhotoSwitchScenario[] = [
  {
    id: 'g5-1',
    expectation: 'of twenty photos selected in a burst, the last is shown and alone costs heavy work',
  },
  { id: 'g5-2', expectation: 'two photos in turn find their remembered frames and skip their decodes' },
  { id: 'g5-3', expectation: 'dropping one photo’s mattes leaves those of its neighbour' },
  { id: 'g5-4', expectation: 'a remembered frame never outlives a change of the edit' },
  { id: 'g5-5', expectation: 'files of all kinds in a row never mix' },
  { id: 'g5-6', expectation: 'several reasons for a larger preview become one, the largest' },
  { id: 'g5-7', expectation: 'a built-in look is found again after the application has moved' },
  { id: 'g5-8', expectation: 'small machines keep less than large ones' },
];

export const photoSwitchG5ManualIds = (): string[] =>
  PHOTO_SWITCH_G5_SCENARIOS.filter(({ manual }) => manual).map(({ id }) => id);

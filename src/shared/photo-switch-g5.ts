export interface PhotoSwitchScenario {
  id: string;
  expectation: string;
  /** No automatic test covers it: to be tried by hand before a release. */
  manual: boolean;
}

const automatic = (id: string, expectation: string): PhotoSwitchScenario => ({
  id,
  expectation,
  manual: false,
});

/** What switching photos has to stand. */
export const PHOTO_SWITCH_G5_SCENARIOS: readonly PhotoSwitchScenario[] = [
  automatic('g5-1', 'of twenty photos selected in a burst, the last is shown and alone costs heavy work'),
  automatic('g5-2', 'two photos in turn find their remembered frames and skip their decodes'),
  automatic('g5-3', 'dropping one photo’s mattes leaves those of its neighbour'),
  automatic('g5-4', 'a remembered frame never outlives a change of the edit'),
  automatic('g5-5', 'files of all kinds in a row never mix'),
  automatic('g5-6', 'several reasons for a larger preview become one, the largest'),
  automatic('g5-7', 'a built-in look is found again after the application has moved'),
  automatic('g5-8', 'small machines keep less than large ones'),
];

export const photoSwitchG5ManualIds = (): string[] =>
  PHOTO_SWITCH_G5_SCENARIOS.filter(({ manual }) => manual).map(({ id }) => id);

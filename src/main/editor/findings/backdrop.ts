import { BACKDROP_LONG_EDGE, measureBackdrop } from '../backdrop';
import type { Finder } from './finders';
import { fitFrame } from './frames';

export const backdrop: Finder<'backdrop'> = {
  from: ['person'],
  async find(photo, { person }) {
    if (person === undefined) throw new Error('it is not known where people are');
    return person && measureBackdrop(await fitFrame(photo, BACKDROP_LONG_EDGE), person);
  },
};

import { BACKDROP_LONG_EDGE, measureBackdrop, measureBorder } from '../backdrop';
import type { Finder } from './finders';
import { fitFrame } from './frames';

export const backdrop: Finder<'backdrop'> = {
  from: ['person'],
  async find(photo, { person }) {
    if (person === undefined) throw new Error('it is not known where people are');
    return person && measureBackdrop(await fitFrame(photo, BACKDROP_LONG_EDGE), person);
  },
};

export const personBorder: Finder<'personBorder'> = {
  from: ['person'],
  async find(photo, { person }) {
    if (person === undefined) throw new Error('it is not known where people are');
    if (!person) return null;
    const behind = { ...person, data: person.data.map((value) => 1 - value) };
    return measureBorder(await fitFrame(photo, BACKDROP_LONG_EDGE), behind);
  },
};

export const skyBorder: Finder<'skyBorder'> = {
  from: ['sky'],
  async find(photo, { sky }) {
    if (sky === undefined) throw new Error('it is not known where the sky is');
    return sky && measureBorder(await fitFrame(photo, BACKDROP_LONG_EDGE), sky);
  },
};

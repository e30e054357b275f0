/*
 * Measures what lies behind people and along the borders of people and sky, and cuts people out.
 * The finders build on mattes found before them: undefined means that nobody has looked yet, so
 * they throw, while null means that there is no such thing in the photo, so they answer null too.
 * Each shrinks the photo first. The measuring goes to the process for models along with the
 * signal; the cutting out calls the native module and does not heed it.
 */
import { cutOutPeople } from '#pellux-native';
import type { MattePlane } from '#shared/matte-types';
import type { RgbFrame } from '#shared/pixel-frames';
import { runModelTask } from '../../ai/model-process';
import { BACKDROP_LONG_EDGE } from '../backdrop';
import { invertMask } from '../local-mask';
import type { Finder } from './finder';
import { fitFrame } from './frames';

export const backdrop: Finder<'backdrop'> = {
  from: ['person'],
  async find(photo, { person }, signal) {
    if (person === undefined) throw new Error('it is not known where people are');
    if (!person) return null;
    return runModelTask('measureBackdrop', [await fitFrame(photo, BACKDROP_LONG_EDGE), person], { signal });
  },
};

/** Beyond this, hair gains nothing that one would see. */
const CUT_OUT_LONG_EDGE = 960;

export const cutOut: Finder<'cutOut'> = {
  from: ['person', 'parts'],
  async find(photo, { person, parts }) {
    if (person === undefined || parts === undefined) throw new Error('it is not known where people are');
    if (!person || !parts) return null;
    const { rgb, width, height } = await fitFrame(photo, CUT_OUT_LONG_EDGE);
    return cutOutPeople(rgb, width, height, { ...parts, person });
  },
};

export const personBorder: Finder<'personBorder'> = {
  from: ['person'],
  async find(photo, { person }, signal) {
    if (person === undefined) throw new Error('it is not known where people are');
    // borderOf gets the side behind the border: for people the inverse of their mask, for the sky
    // its own matte.
    return person && borderOf(photo, { ...person, data: invertMask(person.data) }, signal);
  },
};

export const skyBorder: Finder<'skyBorder'> = {
  from: ['sky'],
  async find(photo, { sky }, signal) {
    if (sky === undefined) throw new Error('it is not known where the sky is');
    return sky && borderOf(photo, sky, signal);
  },
};

const borderOf = async (photo: RgbFrame, matte: MattePlane, signal: AbortSignal) =>
  runModelTask('measureBorder', [await fitFrame(photo, BACKDROP_LONG_EDGE), matte], { signal });

import { inject, type InjectionKey } from 'vue';

/** The sections that one works with are still open after a look at another tab. */
export const OPEN_SECTIONS: InjectionKey<Record<string, boolean>> = Symbol('open sections');

export const useOpenSections = () => inject(OPEN_SECTIONS)!;

import { createRequire } from 'node:module';

type OpenCv = typeof import('@techstark/opencv-js');

let started: Promise<{ cv: OpenCv }> | undefined;

/**
 * For tools alone. The module has a `then` of its own, which never comes back: it must not be awaited, nor be what a
 * promise answers.
 */
export const openCv = (): Promise<{ cv: OpenCv }> =>
  (started ??= new Promise((resolve) => {
    const cv = createRequire(import.meta.url)('@techstark/opencv-js') as OpenCv;
    cv.onRuntimeInitialized = () => resolve({ cv });
  }));

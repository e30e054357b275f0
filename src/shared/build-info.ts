/** Read from this file's text as well: keep the form. */
export const APP_BUILD_NUMBER = 35;

/** The system knows the application's folders, program and window by it. */
export const PROGRAM_NAME = 'orvane-tavio';

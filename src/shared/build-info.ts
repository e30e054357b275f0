/** Read from this file's text as well: keep the form. */
export const APP_BUILD_NUMBER = 35;

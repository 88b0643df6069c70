/** As the app names itself to people and to its servers; `package.json` has the same one. */
export const APP_VERSION = "0.6.3";

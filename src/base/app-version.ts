/** The version that people and servers are told; `package.json` has the same one. */
export const APP_VERSION = "0.6.3";

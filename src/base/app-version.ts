/** The version that people and servers are told: that of `package.json`. */
export const APP_VERSION = "0.6.3";

import { test as base } from "@playwright/test";

/** A failed test comes with what its pages have said, mistakes that nobody has caught included. */
export const test = base.extend({
  context: async ({ context }, use, testInfo) => {
    // The newest first: the terminal shows only the beginning.
    const lines: string[] = [];
    context.on("console", (message) => lines.unshift(`${message.type()}: ${message.text()}`));
    context.on("weberror", (mistake) => lines.unshift(`uncaught: ${mistake.error().stack}`));
    await use(context);
    if (testInfo.status !== testInfo.expectedStatus) {
      await testInfo.attach("console.log", { body: lines.join("\n") });
    }
  },
});

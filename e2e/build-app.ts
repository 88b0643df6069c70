import path from "node:path";

/** For whatever opens the app: builds its page when a source has changed, as `npm start` does. */
export default async function buildApp(): Promise<void> {
  const setup: { buildPage(): void } = await import(path.resolve(import.meta.dirname, "../tools/setup.mjs"));
  setup.buildPage();
}

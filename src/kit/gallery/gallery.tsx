import { type Demos, startGallery } from "./start-gallery.tsx";

/**
 * Opened with `npx vite src/kit/gallery`.
 *
 * Every component of the kit in its states, from all files named `…-demos.tsx`. The address chooses what is
 * shown and how: `?demo=Buttons&skin=gold&dark&locale=zh&platform=windows`.
 */
const files = Object.values(import.meta.glob<{ readonly demos: Demos }>("./*-demos.tsx", { eager: true }));
void startGallery("Kit", Object.assign({}, ...files.map((file) => file.demos)));

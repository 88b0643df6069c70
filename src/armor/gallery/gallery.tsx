import { type Demos, startGallery } from "../../kit/gallery/start-gallery.tsx";
import { demos } from "./figure-demos.tsx";

/** Opened with `npx vite src/armor/gallery`: the armor's figure in all its states, without the rest of the armor. */
void startGallery("Armor figure", demos satisfies Demos);

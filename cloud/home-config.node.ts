import type { Subject } from "./subject.node.ts";

/** What the home page is made of. */
export const homeConfig: Subject = () => ({
  "GET /api/v1/home/config": () => ({
    layout: "immersive",
    modules: [
      { kind: "search" },
      { kind: "sites" },
      { kind: "feed", source: "brand" },
      { kind: "hot", source: "brand" },
    ],
  }),
});

import { StrictMode } from "react";
import { createRoot } from "react-dom/client";
import { connectToHost } from "../platform/host-connection.ts";
import { createPagePlatform } from "../platform/page-platform.ts";

const base = new URL(".", location.href).href;
const root = createRoot(document.body.appendChild(document.createElement("div")));
const connection = await connectToHost(base);
const platform = createPagePlatform(connection, base);
root.render(
  <StrictMode>
    <p>Connected. {platform.directories.support}</p>
  </StrictMode>,
);

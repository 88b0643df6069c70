import { NPageScaffold } from "../kit/shells/page-scaffold.tsx";
import { ViewerTab } from "./viewer-tab.tsx";

/** A page of the app that shows one document of the web, such as the terms, without a trace. */
export function IncognitoViewerPage({ title, url }: { title: string; url: string }) {
  return (
    <NPageScaffold title={title}>
      <ViewerTab url={url} />
    </NPageScaffold>
  );
}

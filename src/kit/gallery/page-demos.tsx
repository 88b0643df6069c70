import type { ReactNode } from "react";
import { useUiContext } from "../../toolkit/ui-context.tsx";
import { NActionButton } from "../content/action-button.tsx";
import { NInfoRow } from "../content/info-row.tsx";
import { NToolbarButton } from "../content/toolbar-button.tsx";
import { NPageBackdrop } from "../shells/page-backdrop.tsx";
import { NPageScaffold } from "../shells/page-scaffold.tsx";

export const demos: Readonly<Record<string, () => ReactNode>> = {
  Page: () => <Page title="Page" />,
  Horizon: () => (
    <NPageBackdrop horizon>
      <span />
    </NPageBackdrop>
  ),
  "Quiet backdrop": () => (
    <NPageBackdrop quiet>
      <span />
    </NPageBackdrop>
  ),
};

function Page({ title }: { title: string }) {
  const { navigator } = useUiContext();
  const open = (next: string, fullscreenDialog = false) =>
    void navigator.push({ name: next, fullscreenDialog, build: () => <Page title={next} /> });
  return (
    <NPageScaffold
      title={title}
      actions={
        <>
          <NToolbarButton icon={0xe151} label="Search" onPressed={() => {}} />
          <NToolbarButton icon={0xe0b6} label="More" onPressed={() => {}} />
        </>
      }
    >
      {["Downloads", "History", "Bookmarks"].map((row) => (
        <NInfoRow key={row} title={row} subtitle="Opens a page" icon={0xe088} chevron onTap={() => open(row)} />
      ))}
      <NInfoRow
        title="A title that is too long"
        icon={0xe088}
        chevron
        onTap={() => open("A page with a title that is too long for its bar", true)}
      />
      <div style={{ padding: 16 }}>
        <NActionButton label="Action" filled onPressed={() => {}} />
      </div>
    </NPageScaffold>
  );
}

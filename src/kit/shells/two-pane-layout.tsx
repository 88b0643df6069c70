import { type ReactNode, useRef, useState } from "react";
import { NavigatorView, RouteStack } from "../../toolkit/navigator.tsx";
import { Provide } from "../../toolkit/ui-context.tsx";
import { NPageScaffold, PageHostKey } from "./page-scaffold.tsx";
import { DetailPaneKey } from "./push-page.ts";
import styles from "./two-pane-layout.module.css";
import { useWidth } from "./use-width.tsx";

const TWO_PANES_FROM = 840;

/**
 * A list and, where there is room for it, a second pane beside it with the page that was opened from the list with
 * `pushPage`. Until one is opened, that pane shows `placeholder`.
 */
export function NTwoPaneLayout({ list, placeholder }: { list: ReactNode; placeholder: ReactNode }) {
  const frame = useRef<HTMLDivElement>(null);
  const [detail, setDetail] = useState<RouteStack | null>(null);
  useWidth(frame, (width) => setDetail((old) => (width < TWO_PANES_FROM ? null : (old ?? new RouteStack()))));
  return (
    <div ref={frame} className={styles.frame}>
      <div className={`${styles.list} ${detail ? styles.narrow : ""}`}>
        <Provide of={DetailPaneKey} value={detail}>
          {list}
        </Provide>
      </div>
      {detail && (
        <div className={styles.detail}>
          <Provide of={DetailPaneKey} value={null}>
            <Provide of={PageHostKey} value={true}>
              <NavigatorView stack={detail} home={<NPageScaffold title="">{placeholder}</NPageScaffold>} />
            </Provide>
          </Provide>
        </div>
      )}
    </div>
  );
}

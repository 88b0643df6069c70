import type { ReactNode } from "react";
import { BrandPack } from "../brand/brand-pack.ts";
import { NBackdropScaffold } from "../kit/shells/page-scaffold.tsx";
import { useTheme } from "../kit/use-theme.tsx";
import { darkThemeFor } from "../theme/app-theme.ts";
import { NAppearance } from "../theme/appearance.ts";
import { ThemedArea } from "../theme/theme-provider.tsx";
import styles from "./private-area.module.css";

/** A whole page that is dark, in light mode too, while it shows what is private: nobody shall have to wonder. */
export function PrivateArea({ incognito, children }: { incognito: boolean; children: ReactNode }) {
  const { skinId } = useTheme();
  const theme = incognito ? darkThemeFor(NAppearance.ofBrand(BrandPack.current), skinId) : null;
  return (
    <ThemedArea className={styles.area} theme={theme}>
      <NBackdropScaffold quiet={incognito}>{children}</NBackdropScaffold>
    </ThemedArea>
  );
}

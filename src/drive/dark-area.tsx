/*
 * Wraps its children in a dark theme, made from the current brand's appearance and the skin in
 * use, while the page itself is light.
 */
import type { ReactNode } from "react";
import { BrandPack } from "../brand/brand-pack.ts";
import { useTheme } from "../kit/use-theme.tsx";
import { darkThemeFor } from "../theme/app-theme.ts";
import { NAppearance } from "../theme/appearance.ts";
import { ThemedArea } from "../theme/theme-provider.tsx";

/** A part of the page that is dark in light mode, too. */
export function DarkArea({ className, children }: { className?: string | undefined; children: ReactNode }) {
  const { skinId, brightness } = useTheme();
  // In dark mode the page is dark already, so no other theme is built.
  const theme = brightness === "dark" ? null : darkThemeFor(NAppearance.ofBrand(BrandPack.current), skinId);
  return (
    <ThemedArea className={className} theme={theme}>
      {children}
    </ThemedArea>
  );
}

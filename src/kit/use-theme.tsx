import { type AppTheme, ThemeKey } from "../theme/app-theme.ts";
import { useProvided } from "../toolkit/ui-context.tsx";

/** The theme around the calling component. What a style sheet can read from the theme's variables needs no hook. */
export function useTheme(): AppTheme {
  return useProvided(ThemeKey);
}

import { type AppTheme, ThemeKey } from "../theme/app-theme.ts";
import { deviceFacts } from "../toolkit/device-facts.ts";
import { useProvided } from "../toolkit/ui-context.tsx";
import { useSelected } from "../toolkit/use-value.ts";

/** The theme around the calling component. What a style sheet can read from the theme's variables needs no hook. */
export function useTheme(): AppTheme {
  return useProvided(ThemeKey);
}

/** How many times as large as the theme says are texts on the screen. */
export function useTextScale(): number {
  return useSelected(deviceFacts, (facts) => facts.value.textScale);
}

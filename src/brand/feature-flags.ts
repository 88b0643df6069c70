/** Switches a visible feature per brand: the brand pack may set it, else the build decides. */
export interface FeatureFlag {
  /**
   * The key under which a brand pack sets the flag. It differs from the property name in
   * FeatureFlags where that has several words: installClipboard is "install_clipboard". After a
   * rename, packs that use the old name no longer reach the flag, and its default applies.
   */
  readonly name: string;
  /** For whoever writes a brand pack; never shown. */
  readonly description: string;
  /** The version of the app in which the flag appeared. */
  readonly version: string;
  /**
   * Applies when the pack doesn't set the flag and is not marked as upstream. That includes the
   * default pack, which stands in before any installation.
   */
  readonly brandDefault: boolean;
  /**
   * Applies when the pack doesn't set the flag and is marked as upstream.
   */
  readonly upstreamDefault: boolean;
}

/**
 * The two booleans stand side by side, brand first and upstream second, so swapping them still
 * compiles. For the mascot, false and true mean off for brands and on for upstream.
 */
function flag(name: string, version: string, brandDefault: boolean, upstreamDefault: boolean, description: string) {
  return { name, description, version, brandDefault, upstreamDefault };
}

/**
 * With "satisfies" each entry is checked as a FeatureFlag while the property names stay known to
 * the compiler, so a misspelt FeatureFlags.mascot fails to compile. Only mascot and tabSync have
 * defaults that differ between brand and upstream.
 */
export const FeatureFlags = {
  mascot: flag(
    "mascot",
    "0.3.0",
    false,
    true,
    "Show the mascot. Upstream brand only unless the brand pack turns it on.",
  ),
  installClipboard: flag(
    "install_clipboard",
    "0.2.0",
    false,
    false,
    "On first launch, read the install attribution token copied by the landing page.",
  ),
  drive: flag("drive", "0.3.0", true, true, "Cloud drive: show its entries and menus."),
  armor: flag(
    "armor",
    "0.4.0",
    true,
    true,
    "Fingerprint armor: show its shield button, page and settings, and run its kernel integration.",
  ),
  accel: flag("accel", "0.4.0", false, false, "Network media acceleration: show its entry and settings."),
  sitePermissionPrompts: flag(
    "site_permission_prompts",
    "0.4.0",
    true,
    true,
    "Ask the user when a web page requests a permission. Off = never ask: screen wake lock is granted, camera, microphone, location, notifications and local network access are denied.",
  ),
  tabSync: flag(
    "tab_sync",
    "0.3.0",
    false,
    true,
    "Sync open tabs across the devices of a signed-in user (uploads open page addresses). Upstream brand only unless the brand pack turns it on.",
  ),
  assistant: flag(
    "assistant",
    "0.6.2",
    false,
    false,
    "AI assistant: show the assistant sidebar, the ask-assistant buttons, the assistant settings and setting rows that refer to it.",
  ),
  remoteDevices: flag(
    "remote_devices",
    "0.6.2",
    false,
    false,
    "Remote control and devices: show their settings section and entries.",
  ),
  activityCheckin: flag(
    "activity_checkin",
    "0.4.0",
    true,
    true,
    "Check-in: show its card and its section wherever activities are listed (avatar menu, member hub, activity page).",
  ),
  activityPoints: flag(
    "activity_points",
    "0.4.0",
    true,
    true,
    "Points: show the balance and the points records entry (avatar menu, member hub, activity page).",
  ),
  activityTasks: flag(
    "activity_tasks",
    "0.4.0",
    true,
    true,
    "Tasks: show the tasks entry and the task list (avatar menu, activity page).",
  ),
  activityWelfare: flag(
    "activity_welfare",
    "0.4.0",
    true,
    true,
    "Welfare center: show its entry (avatar menu, member hub).",
  ),
  activityInvite: flag(
    "activity_invite",
    "0.4.0",
    true,
    true,
    "Invite friends: show its entry (avatar menu, member hub).",
  ),
  activityCenter: flag(
    "activity_center",
    "0.4.0",
    true,
    true,
    "Activity center: show its entry (avatar menu, member hub).",
  ),
  activityLimited: flag(
    "activity_limited",
    "0.4.0",
    true,
    true,
    "Limited-time activity: show its entry when the server has one running (avatar menu).",
  ),
} satisfies Record<string, FeatureFlag>;

/** The flag of exactly that name; null when none is registered. */
export function featureFlagNamed(name: string): FeatureFlag | null {
  // Compares the name field, not the property name: "install_clipboard" finds its flag,
  // "installClipboard" gives null.
  return Object.values(FeatureFlags).find((flag) => flag.name === name) ?? null;
}

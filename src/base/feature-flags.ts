/**
 * Switches a visible feature on or off per brand.
 *
 * The brand pack decides: by an override under the flag's name, else by whether it is the upstream build.
 * Flags are asked where they matter, never copied.
 */
export interface FeatureFlag {
  readonly name: string;
  readonly description: string;
  /** The version of the app in which the flag appeared. */
  readonly version: string;
  readonly brandDefault: boolean;
  readonly upstreamDefault: boolean;
}

/** Every flag there is. Names in a brand pack are compared as written here. */
export const FeatureFlags = {
  mascot: {
    name: "mascot",
    description: "Show the mascot. Upstream brand only unless the brand pack turns it on.",
    version: "0.3.0",
    brandDefault: false,
    upstreamDefault: true,
  },
  installClipboard: {
    name: "install_clipboard",
    description: "On first launch, read the install attribution token copied by the landing page.",
    version: "0.2.0",
    brandDefault: false,
    upstreamDefault: false,
  },
  drive: {
    name: "drive",
    description: "Cloud drive: show its entries and menus.",
    version: "0.3.0",
    brandDefault: true,
    upstreamDefault: true,
  },
  armor: {
    name: "armor",
    description: "Fingerprint armor: show its shield button, page and settings, and run its kernel integration.",
    version: "0.4.0",
    brandDefault: true,
    upstreamDefault: true,
  },
  accel: {
    name: "accel",
    description: "Network media acceleration: show its entry and settings.",
    version: "0.4.0",
    brandDefault: false,
    upstreamDefault: false,
  },
  sitePermissionPrompts: {
    name: "site_permission_prompts",
    description:
      "Ask the user when a web page requests a permission. Off = never ask: screen wake lock is granted, camera, microphone, location, notifications and local network access are denied.",
    version: "0.4.0",
    brandDefault: true,
    upstreamDefault: true,
  },
  tabSync: {
    name: "tab_sync",
    description:
      "Sync open tabs across the devices of a signed-in user (uploads open page addresses). Upstream brand only unless the brand pack turns it on.",
    version: "0.3.0",
    brandDefault: false,
    upstreamDefault: true,
  },
  assistant: {
    name: "assistant",
    description:
      "AI assistant: show the assistant sidebar, the ask-assistant buttons, the assistant settings and setting rows that refer to it.",
    version: "0.6.2",
    brandDefault: false,
    upstreamDefault: false,
  },
  remoteDevices: {
    name: "remote_devices",
    description: "Remote control and devices: show their settings section and entries.",
    version: "0.6.2",
    brandDefault: false,
    upstreamDefault: false,
  },
  activityCheckin: {
    name: "activity_checkin",
    description:
      "Check-in: show its card and its section wherever activities are listed (avatar menu, member hub, activity page).",
    version: "0.4.0",
    brandDefault: true,
    upstreamDefault: true,
  },
  activityPoints: {
    name: "activity_points",
    description: "Points: show the balance and the points records entry (avatar menu, member hub, activity page).",
    version: "0.4.0",
    brandDefault: true,
    upstreamDefault: true,
  },
  activityTasks: {
    name: "activity_tasks",
    description: "Tasks: show the tasks entry and the task list (avatar menu, activity page).",
    version: "0.4.0",
    brandDefault: true,
    upstreamDefault: true,
  },
  activityWelfare: {
    name: "activity_welfare",
    description: "Welfare center: show its entry (avatar menu, member hub).",
    version: "0.4.0",
    brandDefault: true,
    upstreamDefault: true,
  },
  activityInvite: {
    name: "activity_invite",
    description: "Invite friends: show its entry (avatar menu, member hub).",
    version: "0.4.0",
    brandDefault: true,
    upstreamDefault: true,
  },
  activityCenter: {
    name: "activity_center",
    description: "Activity center: show its entry (avatar menu, member hub).",
    version: "0.4.0",
    brandDefault: true,
    upstreamDefault: true,
  },
  activityLimited: {
    name: "activity_limited",
    description: "Limited-time activity: show its entry when the server has one running (avatar menu).",
    version: "0.4.0",
    brandDefault: true,
    upstreamDefault: true,
  },
} as const satisfies Readonly<Record<string, FeatureFlag>>;

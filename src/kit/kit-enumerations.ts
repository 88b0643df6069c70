/**
 * The names by which screens choose how a component of the kit looks and behaves. Where one of them is
 * stored, its name alone is stored.
 *
 * `NHue`, `NStyle`, `NSurfaceStyle`, `NBackdropStyle` and `NBackdropGridKind` stand with the palette and
 * the theme.
 */

/** The tint of badges, notices and countdown buttons. */
export type NTone = "accent" | "neutral" | "danger" | "brand";

export type NToastTone = "normal" | "success" | "warning" | "error";

/** `block` takes the whole width, `compact` only what its text needs. */
export type NButtonSize = "block" | "compact";

export type NDesktopButtonKind = "primary" | "secondary" | "text" | "danger" | "warning";

export type NMascotMood = "normal" | "happy" | "curious" | "proud" | "thinking" | "sleepy" | "surprised";

/** Where the destinations of an adaptive navigation stand. */
export type NNavLayout = "bottom" | "rail" | "sidebar";

export type NScrollHintStyle = "chevron" | "line";

export type NFileKind = "folder" | "image" | "video" | "audio" | "document" | "archive" | "other";

export type NDownloadRowTone = "normal" | "error" | "dimmed";

export type NTabGroupColor = "grey" | "blue" | "red" | "yellow" | "green" | "pink" | "purple" | "cyan" | "orange";

export type NEntryArt = "sparkle" | "gift" | "download" | "history" | "star" | "plain";

/** A day of the check-in calendar. */
export type NDayState = "done" | "today" | "upcoming";

export type NQuotaLevel = "normal" | "nearFull" | "full";

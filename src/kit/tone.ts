/** The tint of badges, notices and countdown buttons. */
export type NTone = "accent" | "neutral" | "danger" | "brand";

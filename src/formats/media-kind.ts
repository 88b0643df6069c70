/** What a found medium is: a plain file, or a playlist of one of two kinds. */
export type MediaKind = "file" | "hls" | "dash";

/** How much a transformation loses, the least first. */
export const LOSSINESS_LEVELS = ["LOSSLESS", "MINIMAL", "MODERATE", "SIGNIFICANT", "DESTRUCTIVE"] as const;
export type LossinessLevel = (typeof LOSSINESS_LEVELS)[number];

/** How well the source could be restored from the output. */
export type ReversibilityLevel = "PERFECT" | "HIGH" | "PARTIAL" | "MINIMAL";

/** Nothing for what is no number of tokens. */
export function toTokenCount(value: number | null | undefined): number | undefined {
  return typeof value === "number" && Number.isFinite(value) && value >= 0 ? Math.floor(value) : undefined;
}

/** For limits, where zero means that nobody knows. */
export function toTokenLimit(value: number | null | undefined): number | undefined {
  return toTokenCount(value) || undefined;
}

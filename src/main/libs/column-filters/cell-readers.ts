export function toText(value: unknown): string {
  return value === null || value === undefined ? "" : String(value);
}

/** An empty cell is no number, not 0. */
export function toNumber(value: unknown): number {
  return toText(value).trim() === "" ? Number.NaN : Number(value);
}

export function toList(value: unknown): readonly unknown[] {
  return Array.isArray(value) ? value : [value];
}

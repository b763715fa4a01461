/** A part of a text. */
export interface Range {
  readonly start: number;
  readonly end: number;
}

/** From the form in which marks have it: "[0..5)". */
export function readRange(range: unknown): Range {
  const [start = 0, end = 0] = String(range).match(/\d+/g)?.map(Number) ?? [];
  return { start, end };
}

export interface ByteRange {
  readonly start: number;
  /** Inclusive. */
  readonly end: number;
}

/**
 * A player asks for all that follows, and holds the connection as long as it has enough. Six of them would hold
 * up everything else, so each gets a piece at a time.
 */
const OPEN_PART_BYTES = 1024 * 1024;

/**
 * The part that a `Range` header asks for: undefined means the whole file (several parts at once are answered
 * so too), "unsatisfiable" that it begins behind the file's end.
 */
export function parseByteRange(
  header: string | undefined,
  size: number,
): ByteRange | "unsatisfiable" | undefined {
  const match = /^bytes=(\d*)-(\d*)$/.exec(header?.trim() ?? "");
  if (!match) return undefined;
  const [, first, last] = match;
  if (!first && !last) return undefined;
  if (!first) {
    const length = Math.min(Number(last), size);
    return length === 0 ? "unsatisfiable" : { start: size - length, end: size - 1 };
  }
  const start = Number(first);
  const end = Math.min(last ? Number(last) : start + OPEN_PART_BYTES - 1, size - 1);
  if (start >= size) return "unsatisfiable";
  return end < start ? undefined : { start, end };
}

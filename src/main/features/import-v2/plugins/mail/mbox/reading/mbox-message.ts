import type { SourceByteRange } from "./source-byte-range.ts";

/** A message as its archive holds it. Texts have one character for each byte; only labels are decoded. */
export interface MboxMessage {
  /** Who sent it, by the line that begins it in the archive. */
  readonly returnPath: string;
  /** When it arrived, by the same line. */
  readonly time: Date | undefined;
  /** Its header and body, with line feeds alone between the lines. */
  readonly content: Buffer;
  /** By lower-case names, in the order in which they first appear. */
  readonly headers: ReadonlyMap<string, readonly string[]>;
  readonly flags: readonly string[];
  readonly labels: readonly string[];
  /** How much of the archive had been read by then. */
  readonly readSize: number;
  readonly sourceByteRange: SourceByteRange;
}

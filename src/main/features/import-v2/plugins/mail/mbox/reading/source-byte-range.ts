export type SourceRangeStatus =
  | "eligible"
  | "ineligible-gzip"
  | "ineligible-apple-mail-directory"
  | "ineligible-legacy"
  | "ineligible-unknown";

/** Where a message lies in its archive, for finding it again there. */
export type SourceByteRange =
  | {
      readonly status: "eligible";
      /** Its place among all messages of the archive, from 0. */
      readonly globalOrdinal: number;
      readonly byteOffset: number;
      readonly byteLength: number;
      /** Of exactly these bytes. */
      readonly sha256: string;
    }
  | {
      readonly status: Exclude<SourceRangeStatus, "eligible">;
      readonly globalOrdinal: number;
      readonly reason: string;
    };

const REASONS: Readonly<Record<SourceRangeStatus, string>> = {
  eligible: "",
  "ineligible-gzip":
    "Gzipped mbox offsets refer to decompressed bytes and cannot replay against the archived gzip file",
  "ineligible-apple-mail-directory":
    "Apple Mail directory imports archive a package, not a single replayable mbox byte stream",
  "ineligible-legacy": "Legacy mbox block metadata does not include source byte ranges",
  "ineligible-unknown": "Mbox source byte ranges are unavailable for this import mode",
};

export function sourceRangeIneligibleReason(status: string): string {
  return Object.hasOwn(REASONS, status) ? REASONS[status as SourceRangeStatus] : status;
}

import { countOf, formatBytes } from "../formats/numbers.ts";

/** An export of which the window has heard. */
export interface ExportRun {
  readonly id: string;
  readonly vaultId: string;
  /** Of what: a source, or some entries. */
  readonly name: string;
  readonly state: "running" | "done" | "failed" | "stopped";
  readonly startedAt: number;
  /** From 0 to 100, if that is known. */
  readonly percent?: number;
  /** Where the files lie. */
  readonly folder?: string;
  readonly documents?: number;
  readonly bytes?: number;
  readonly missing?: number;
  /** What went wrong, as the main part tells it. */
  readonly problems?: readonly string[];
}

/** "498 documents, 12 MB". */
export const describeYield = ({ documents = 0, bytes }: ExportRun): string =>
  [countOf(documents, "document"), bytes !== undefined && formatBytes(bytes)].filter(Boolean).join(", ");

/** Nothing when all has arrived. */
export function describeMissing({ missing = 0 }: ExportRun): string | undefined {
  if (missing === 0) return undefined;
  return `${countOf(missing, "document")} ${missing === 1 ? "is" : "are"} missing.`;
}

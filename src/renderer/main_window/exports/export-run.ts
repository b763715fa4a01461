import type { ExportShortfall } from "../../../../shared/exports/export-shortfall.ts";
import { countOf, formatBytes } from "../formats/numbers.ts";

/** An export of which the window has heard. */
export interface ExportRun extends Partial<ExportShortfall> {
  readonly id: string;
  readonly vaultId: string;
  /** Of what: a source, or some entries. */
  readonly name: string;
  readonly state: "running" | "done" | "failed" | "stopped" | "interrupted";
  readonly startedAt: number;
  /** From 0 to 100, if that is known. */
  readonly percent?: number;
  /** Where the files lie. */
  readonly folder?: string;
  readonly documents?: number;
  readonly bytes?: number;
}

/** "498 documents, 12 MB". */
export const describeYield = ({ documents = 0, bytes }: ExportRun): string =>
  [countOf(documents, "document"), bytes !== undefined && formatBytes(bytes)].filter(Boolean).join(", ");

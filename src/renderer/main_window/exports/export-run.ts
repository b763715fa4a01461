import type { ExportShortfall } from "../../../../shared/exports/export-shortfall.ts";
import { formatBytes } from "../../../../shared/format-bytes.ts";
import { countOf } from "../formats/numbers.ts";

/** An export of which the window has heard. */
export interface ExportRun extends Partial<ExportShortfall> {
  readonly id: string;
  readonly vaultId: string;
  /** Of what: a source, or some entries. */
  readonly name: string;
  /** Earlier versions have only told the source's name. */
  readonly datastoreGuid?: string;
  /** Only some entries of the source. */
  readonly isPartial?: boolean;
  readonly state: "running" | "done" | "failed" | "stopped" | "interrupted";
  readonly startedAt: number;
  /** Of several sources or a collection: only the window remembers those. */
  readonly isOfSeveral?: true;
  /** From 0 to 100, if that is known. */
  readonly percent?: number;
  /** Where the files lie. */
  readonly folder?: string;
  readonly documents?: number;
  /** The files are those from which the source was imported. */
  readonly isAsImported?: boolean;
  readonly bytes?: number;
}

/** Whether it is one of the source as a whole. */
export const isOfSource = (
  run: ExportRun,
  { guid, name }: { readonly guid: string; readonly name: string },
): boolean =>
  !run.isOfSeveral && !run.isPartial && (run.datastoreGuid ? run.datastoreGuid === guid : run.name === name);

/** "498 documents, 12 MB". Empty for an export whose end the window has missed. */
export const describeYield = ({ documents, isAsImported, bytes }: ExportRun): string =>
  [
    documents !== undefined && countOf(documents, isAsImported ? "file" : "document"),
    bytes !== undefined && formatBytes(bytes),
  ]
    .filter(Boolean)
    .join(", ");

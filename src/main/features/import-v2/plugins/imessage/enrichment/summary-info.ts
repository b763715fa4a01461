import { isRecord, type PlainRecord } from "../../../../../../../shared/values.ts";
import { readPropertyList } from "../../../../../libs/property-list.ts";
import { readArchivedText } from "./archived-text.ts";

export interface EditedVersion {
  /** As the summary has it. */
  readonly timestamp: number;
  readonly text: string | null;
  readonly unparsed?: true;
}

export interface EditHistory {
  readonly editCount: number;
  /** From the first on, the present one included. */
  readonly versions: readonly EditedVersion[];
}

export interface SummaryInfo {
  readonly editHistory?: EditHistory;
  /** Which parts of the message were edited (`ep`) or taken back (`rp`). */
  readonly rawKeys?: PlainRecord;
}

const KEPT_KEYS = ["ep", "rp"];

export function parseSummaryInfo(blob: Uint8Array | null): SummaryInfo | undefined {
  const list = readPropertyList(blob);
  if (!list) return undefined;
  const editHistory = extractEditHistory(list);
  const rawKeys = extractRawKeys(list);
  if (!editHistory && !rawKeys) return undefined;
  return { ...(editHistory && { editHistory }), ...(rawKeys && { rawKeys }) };
}

/** Summaries either count the edits and number them, or list the versions of each part of the message. */
export function extractEditHistory(list: PlainRecord): EditHistory | undefined {
  const { ec } = list;
  if (typeof ec === "number") {
    if (ec <= 0) return undefined;
    const numbered = Object.keys(list).filter((key) => /^\d+$/.test(key) && Number(key) < ec);
    return { editCount: ec, versions: numbered.flatMap((key) => readVersion(list[key])) };
  }
  if (!isRecord(ec)) return undefined;
  const parts = Object.values(ec).filter((part) => Array.isArray(part));
  const versions = parts.flat().flatMap(readVersion);
  const editCount = parts.reduce((sum, part) => sum + Math.max(0, part.length - 1), 0);
  return editCount > 0 ? { editCount, versions } : undefined;
}

function readVersion(entry: unknown): EditedVersion[] {
  if (!isRecord(entry) || typeof entry.d !== "number") return [];
  const { d: timestamp, t } = entry;
  const text = t instanceof Uint8Array ? readArchivedText(Buffer.from(t)) : t;
  return [typeof text === "string" && text ? { timestamp, text } : { timestamp, text: null, unparsed: true }];
}

function extractRawKeys(list: PlainRecord): PlainRecord | undefined {
  const kept = Object.entries(list).filter(([key]) => KEPT_KEYS.includes(key));
  return kept.length > 0 ? Object.fromEntries(kept) : undefined;
}

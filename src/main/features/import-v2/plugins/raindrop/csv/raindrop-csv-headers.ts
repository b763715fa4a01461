import { parseCsvSync } from "../../../shared/csv.ts";

export const RAINDROP_CSV_COLUMNS = [
  "id",
  "title",
  "note",
  "excerpt",
  "url",
  "folder",
  "tags",
  "created",
  "cover",
  "highlights",
  "favorite",
] as const;

export type RaindropCsvColumn = (typeof RAINDROP_CSV_COLUMNS)[number];

/** Older backups lack some of the others. */
const REQUIRED_COLUMNS: readonly RaindropCsvColumn[] = ["id", "title", "url"];

export const toColumnKey = (header: string): string => header.trim().toLowerCase();

export interface RaindropCsvHeaders {
  readonly compatible: boolean;
  readonly missing: readonly RaindropCsvColumn[];
}

export function detectRaindropCsvHeaders(text: string): RaindropCsvHeaders {
  const found = readHeaders(text).map(toColumnKey);
  const missing = REQUIRED_COLUMNS.filter((column) => !found.includes(column));
  return { compatible: missing.length === 0, missing };
}

/** None of a text that is no table. */
function readHeaders(text: string): readonly string[] {
  const line = /[^\r\n]+/.exec(text)?.[0] ?? "";
  try {
    // As its own first row, it has a cell for each header.
    const [row = {}] = parseCsvSync(`${line}\n${line}`, { relaxColumnCount: true, relaxQuotes: true });
    return Object.keys(row);
  } catch {
    return [];
  }
}

import type { PluginWarning } from "../../../framework/plugin-context.ts";
import { type CsvRecord, parseCsvSync } from "../../../shared/csv.ts";
import { UnusableExportError } from "../../../shared/unusable-export-error.ts";
import type { RaindropBookmark } from "../blocks/raindrop-bookmark.ts";
import { parseHighlights } from "./parse-highlights.ts";
import { detectRaindropCsvHeaders, type RaindropCsvColumn, toColumnKey } from "./raindrop-csv-headers.ts";

export interface RaindropCsvWarning extends PluginWarning {
  readonly rowNumber: number;
  readonly details: Readonly<Record<string, boolean>>;
}

export interface RaindropCsvAnalysis {
  readonly sourceMode: "csv";
  readonly fileName: string;
  readonly totalRows: number;
  readonly bookmarks: number;
  readonly collections: number;
  readonly rowsWithNotes: number;
  readonly rowsWithExcerpts: number;
  readonly rowsWithCovers: number;
  readonly rowsWithHighlights: number;
  readonly favoriteRows: number;
  readonly uniqueTags: number;
  readonly warnings: number;
}

export interface RaindropCsv {
  readonly rows: readonly RaindropBookmark[];
  readonly warnings: readonly RaindropCsvWarning[];
  readonly sourceAnalysis: RaindropCsvAnalysis;
}

type Row = Readonly<Partial<Record<RaindropCsvColumn, string>>>;

/** Stands before its name. */
const INNER_FOLDER = " / ";
/** The first row holds the headers. */
const FIRST_ROW_NUMBER = 2;

/** Reads the backup that the service exports. */
export function parseRaindropCsv(text: string, { fileName }: { readonly fileName: string }): RaindropCsv {
  const { missing } = detectRaindropCsvHeaders(text);
  if (missing.length > 0) {
    throw new UnusableExportError(`Raindrop CSV is missing required headers: ${missing.join(", ")}`);
  }
  const rows: RaindropBookmark[] = [];
  const warnings: RaindropCsvWarning[] = [];
  const records = parseCsvSync(text, { relaxColumnCount: true, relaxQuotes: true }).map(normalizeRecord);
  // Names may hold a slash. Only backups without inner folders don't tell how those are written.
  const separator = records.some(({ folder }) => folder?.includes(INNER_FOLDER)) ? INNER_FOLDER : "/";
  for (const [index, record] of records.entries()) {
    const bookmark = toBookmark(record, index + FIRST_ROW_NUMBER, separator);
    if (bookmark.id && bookmark.url) rows.push(bookmark);
    else warnings.push(describeSkippedRow(bookmark));
  }
  return { rows, warnings, sourceAnalysis: analyzeRows(rows, warnings, fileName) };
}

const normalizeRecord = (record: CsvRecord): Row =>
  Object.fromEntries(Object.entries(record).map(([header, cell]) => [toColumnKey(header), cell]));

function toBookmark(row: Row, rowNumber: number, folderSeparator: string): RaindropBookmark {
  const cell = (column: RaindropCsvColumn) => row[column]?.trim() ?? "";
  const highlights = cell("highlights");
  const highlightItems = parseHighlights(highlights);
  return {
    id: cell("id"),
    title: cell("title"),
    note: cell("note"),
    excerpt: cell("excerpt"),
    url: cell("url"),
    folderPath: splitNames(cell("folder"), folderSeparator),
    tags: parseTags(cell("tags")),
    created: cell("created"),
    cover: cell("cover"),
    highlights,
    ...(highlightItems && { highlightItems }),
    favorite: parseBoolean(cell("favorite")),
    sourceMode: "csv",
    rowNumber,
  };
}

const splitNames = (cell: string, separator: string): string[] =>
  cell
    .split(separator)
    .map((name) => name.trim())
    .filter(Boolean);

const parseTags = (cell: string): string[] => splitNames(cell, ",");
const parseBoolean = (cell: string): boolean => ["true", "1", "yes"].includes(cell.toLowerCase());

const describeSkippedRow = ({ id, url, rowNumber = 0 }: RaindropBookmark): RaindropCsvWarning => ({
  code: "RAINDROP_CSV_SKIPPED_ROW",
  rowNumber,
  message: "Skipped Raindrop CSV row missing id or url.",
  details: { hasId: id !== "", hasUrl: url !== "" },
});

export function analyzeRows(
  rows: readonly RaindropBookmark[],
  warnings: readonly RaindropCsvWarning[],
  fileName: string,
): RaindropCsvAnalysis {
  const countWith = (field: "note" | "excerpt" | "cover" | "highlights" | "favorite") =>
    rows.filter((row) => row[field]).length;
  return {
    sourceMode: "csv",
    fileName,
    totalRows: rows.length + warnings.length,
    bookmarks: rows.length,
    collections: new Set(rows.map(({ folderPath }) => folderPath.join("/"))).size,
    rowsWithNotes: countWith("note"),
    rowsWithExcerpts: countWith("excerpt"),
    rowsWithCovers: countWith("cover"),
    rowsWithHighlights: countWith("highlights"),
    favoriteRows: countWith("favorite"),
    uniqueTags: new Set(rows.flatMap(({ tags }) => tags)).size,
    warnings: warnings.length,
  };
}

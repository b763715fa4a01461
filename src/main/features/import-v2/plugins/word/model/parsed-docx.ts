/*
 * Flattens the tree of a document into a list of paragraphs and a list of tables. Paragraphs in
 * table cells appear only within their table, converted by the same function as those of the body.
 * How paragraphs and tables alternate is not kept, since they stand in separate lists. The check
 * for content works on this flat form, so it has to follow the conversion.
 */
import { isLinked } from "./run-formatting.ts";
import type {
  WordDocumentAst,
  WordMetadata,
  WordParagraphNode,
  WordRunFormatting,
  WordTableNode,
} from "./word-document-ast.ts";

/**
 * Only text runs get here; notes and pictures are left out.
 */
export interface ParsedRun {
  readonly text: string;
  readonly formatting: WordRunFormatting;
}

export interface ParsedParagraph {
  readonly index: number;
  readonly runs: readonly ParsedRun[];
  readonly fullText: string;
  readonly isListItem: boolean;
  /**
   * Present together with the level, and only if the paragraph is a list item.
   */
  readonly listId?: number;
  readonly listLevel?: number;
  /**
   * The name of the style, or its id where it has no name.
   */
  readonly style?: string;
  readonly headingLevel?: number;
  readonly alignment?: string;
  /** Where its texts and pictures lead. */
  readonly links: readonly string[];
}

export interface ParsedTableCell {
  readonly cellIndex: number;
  readonly content: readonly ParsedParagraph[];
  readonly fullText: string;
  readonly rowSpan?: number;
  readonly colSpan?: number;
}

export interface ParsedTable {
  readonly tableIndex: number;
  readonly rows: readonly {
    readonly rowIndex: number;
    readonly cells: readonly ParsedTableCell[];
    readonly isHeaderRow: boolean;
  }[];
  readonly numRows: number;
  /**
   * The most cells found in one row. A cell that spans two columns counts once.
   */
  readonly numColumns: number;
  readonly hasHeaderRow: boolean;
  /**
   * The texts of the first row, even where that is not taken for a header.
   */
  readonly columnHeaders: readonly string[];
}

/** A document as two flat lists. */
export interface ParsedDocx {
  readonly paragraphs: readonly ParsedParagraph[];
  readonly tables: readonly ParsedTable[];
  readonly metadata: WordMetadata;
}

export function convertWordAstToParsedDocx({ body, metadata }: WordDocumentAst): ParsedDocx {
  return {
    paragraphs: body.flatMap((node) => (node.type === "wordParagraph" ? parsedParagraphOf(node) : [])),
    tables: body.flatMap((node) => (node.type === "wordTable" ? parsedTableOf(node) : [])),
    metadata,
  };
}

/** Refuses a document in which there is nothing to read. The label says what it should have been. */
export function assertWordDocumentHasImportableContent(
  { paragraphs, tables }: ParsedDocx,
  label: string,
): void {
  // Only text counts, so a document with nothing but pictures is refused.
  const hasText = [...paragraphs, ...tables.flatMap(({ rows }) => rows.flatMap(({ cells }) => cells))].some(
    ({ fullText }) => fullText.trim() !== "",
  );
  if (!hasText) throw new Error(`${label} has no importable content`);
}

/**
 * Links are gathered from all runs, pictures included, although only text runs are passed on. A
 * link that covers two runs is listed twice.
 */
function parsedParagraphOf(node: WordParagraphNode): ParsedParagraph {
  const { index, runs, text, list, styleName, styleId, headingLevel, alignment } = node;
  const style = styleName || styleId;
  return {
    index,
    runs: runs.flatMap((run) => (run.type === "text" ? { text: run.text, formatting: run.formatting } : [])),
    fullText: text,
    isListItem: list !== undefined,
    ...(list && { listId: list.listId, listLevel: list.level }),
    ...(style && { style }),
    ...(headingLevel && { headingLevel }),
    ...(alignment && { alignment }),
    links: runs.filter(isLinked).map(({ formatting }) => formatting.url),
  };
}

function parsedTableOf({ index, rows }: WordTableNode): ParsedTable {
  return {
    tableIndex: index,
    rows: rows.map(({ rowIndex, cells, isHeaderRow }) => ({
      rowIndex,
      cells: cells.map(({ cellIndex, paragraphs, text, colSpan }) => ({
        cellIndex,
        content: paragraphs.map(parsedParagraphOf),
        fullText: text,
        ...(colSpan && { colSpan }),
      })),
      isHeaderRow,
    })),
    numRows: rows.length,
    numColumns: columnCountOf(rows),
    hasHeaderRow: rows.some(({ isHeaderRow }) => isHeaderRow),
    columnHeaders: (rows[0]?.cells ?? []).map(({ text }) => text),
  };
}

/**
 * Rows of 3 and 2 cells give 3, and a table without rows gives 0.
 */
export const columnCountOf = (rows: WordTableNode["rows"]): number =>
  rows.reduce((most, { cells }) => Math.max(most, cells.length), 0);

import type { Element, Properties } from "hast";
import { withoutNotes } from "./left-out-formats.ts";

/** A cell, and how many columns and rows it reaches over. */
export interface TableCell {
  readonly text: string;
  readonly columns: number;
  readonly rows: number;
}

/** The cells' texts, row by row. A row may be shorter than others. */
export type TableRows = readonly (readonly string[])[];

export interface TableOptions {
  /** What kind every table is, or to look at each. */
  readonly tableStrategy: "detect" | "flatten" | "table";
  readonly detectLayoutTables: boolean;
  readonly escapePipeCharacters: boolean;
}

/** Longer texts are no column's title. */
const MAX_TITLE_LENGTH = 40;
/** Longer cells side by side are columns of text, not one line. */
const MAX_LINE_LENGTH = 80;
const VALUE = /^[\p{Sc}+-]?\s*\d|@|:\/\//u;

export function renderTable(
  table: Element,
  cells: readonly (readonly TableCell[])[],
  options: TableOptions,
): string {
  const { tableStrategy, detectLayoutTables } = options;
  const rows = cells.map((row) => row.map(({ text }) => text));
  const isLayout =
    tableStrategy === "flatten" ||
    (tableStrategy === "detect" && detectLayoutTables && isLayoutTable(table, rows));
  return isLayout ? flattenTableToText(rows) : convertTableToMarkdown(alignCells(cells), options);
}

/** The texts below those of the same column: where a cell reaches over others, there is none. */
function alignCells(cells: readonly (readonly TableCell[])[]): TableRows {
  const width = widthOf(cells);
  /** For each column, the first row that no cell from above reaches into. */
  const freeFrom: number[] = [];
  return cells.map((row, rowIndex) => {
    const texts: string[] = [];
    // What cells claim to reach over may be anything. No row gets longer than the longest one is.
    let room = width - row.length;
    for (const { text, columns, rows } of row) {
      for (; room > 0 && (freeFrom[texts.length] ?? 0) > rowIndex; room -= 1) texts.push("");
      const start = texts.push(text) - 1;
      for (let column = 1; column < columns && room > 0; column += 1, room -= 1) texts.push("");
      for (let column = start; column < texts.length; column += 1) freeFrom[column] = rowIndex + rows;
    }
    return texts;
  });
}

/** Whether a table only places things side by side or below each other. */
export function isLayoutTable({ properties }: Element, rows: TableRows): boolean {
  const columns = widthOf(rows);
  if (rows.length === 1 || columns === 1 || (rows.length <= 2 && columns <= 2)) return true;
  if (isFullWidth(properties) && isZero(properties.border) && isZero(properties.cellPadding)) return true;
  const filled = rows.flat().filter((text) => text.trim());
  // A cell of a data table has to fit on a line.
  const paragraphs = filled.filter((text) => text.includes("\n\n"));
  return filled.length < (rows.length * columns) / 2 || paragraphs.length > filled.length / 2;
}

export function convertTableToMarkdown(
  rows: TableRows,
  { escapePipeCharacters }: Pick<TableOptions, "escapePipeCharacters">,
): string {
  const columns = Array.from({ length: widthOf(rows) }, (_, index) => index);
  const toLine = (cells: readonly string[]) => `| ${cells.join(" | ")} |`;
  const toCell = (text = "") => {
    const line = text.replace(/\s+/g, " ");
    return escapePipeCharacters ? line.replaceAll("|", "\\|") : line;
  };
  const lines = rows.map((row) => toLine(columns.map((index) => toCell(row[index]))));
  const separator = toLine(columns.map(() => "---"));
  if (detectHeaderRow(rows)) return [lines[0], separator, ...lines.slice(1)].join("\n");
  return [toLine(columns.map((index) => `Col${index + 1}`)), separator, ...lines].join("\n");
}

/** Whether the first row holds the titles of the columns. Only the corner may go without. */
export function detectHeaderRow(rows: TableRows): boolean {
  const titles = (rows[0] ?? []).map(withoutNotes);
  return (
    titles.length === widthOf(rows) &&
    new Set(titles).size === titles.length &&
    titles.every((title, index) => (title ? isTitle(title) : index === 0))
  );
}

function isTitle(text: string): boolean {
  return text.length <= MAX_TITLE_LENGTH && !text.includes("\n\n") && !VALUE.test(text);
}

/** Short cells of a row share a line. Whatever is longer stands by itself, as it does in the mail. */
export function flattenTableToText(rows: TableRows): string {
  let text = "";
  let wasLine = false;
  for (const row of rows) {
    const cells = row.filter((cell) => cell.trim());
    if (cells.length === 0) continue;
    const line = cells.join(" ");
    const isLine = cells.length > 1 && withoutNotes(line).length <= MAX_LINE_LENGTH && !line.includes("\n");
    if (text) text += isLine && wasLine ? "\n" : "\n\n";
    text += isLine ? line : cells.join("\n\n");
    wasLine = isLine;
  }
  return text;
}

function widthOf(rows: readonly (readonly unknown[])[]): number {
  return rows.reduce((width, { length }) => Math.max(width, length), 0);
}

function isFullWidth({ width }: Properties): boolean {
  return width === "100%" || Number(width) === 100;
}

function isZero(value: Properties[string]): boolean {
  return value === 0 || value === "0";
}

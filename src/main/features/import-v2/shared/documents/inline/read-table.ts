import { parseCsvSync } from "../../csv.ts";

export interface Table {
  /** "" for a column without a name. */
  readonly columns: readonly string[];
  /** They may have fewer cells than there are columns, or more. */
  readonly rows: readonly (readonly string[])[];
}

/** Most of Europe writes decimal commas, and semicolons between the cells. */
const SEPARATORS = [",", ";", "\t"] as const;
const COMPARED_LINES = 50;
const COMPARED_CHARACTERS = 100_000;

/** Cuts nothing. */
const NO_SEPARATOR = "\0";

/** A line by which a table tells spreadsheets its separator. */
const TOLD_SEPARATOR = /^sep=(.)(?:\r\n?|\n)/i;
const QUOTED_CELL = /(?<=^|[,;\t])"[^"]*(?:""[^"]*)*"(?=[,;\t]|$)/gm;
/** Such as in "1,50" and "Berlin, Germany". */
const COMMA_IN_TEXT = /(?<=\d),(?=\d)|,(?=\s)/g;

/** Reads a table as banks, spreadsheets and phones write it. The first line that isn't empty names the columns. */
export function readTable(text: string): Table {
  const [line = "", told] = TOLD_SEPARATOR.exec(text) ?? [];
  const [columns = [], ...rows] = parseCsvSync<string[]>(text.slice(line.length), {
    columns: false,
    delimiter: told ?? findSeparator(text),
    relaxColumnCount: true,
    relaxQuotes: true,
  });
  return { columns, rows };
}

/** Of those between the names of the columns, the one that cuts most of the first lines into as many cells. */
function findSeparator(text: string): string {
  const [lineEnd = "\n"] = /\r\n?|\n/.exec(text) ?? [];
  const lines = text
    .slice(0, COMPARED_CHARACTERS)
    .replace(QUOTED_CELL, '""')
    .split(lineEnd)
    .filter((line) => line !== "")
    .slice(0, COMPARED_LINES);
  const [first = "", ...others] = lines.map((line) => line.replace(COMMA_IN_TEXT, ""));
  const between = SEPARATORS.filter((separator) => first.includes(separator));
  if (between.length > 0) return findMostEven(between, lines);
  // It is a title, or the name of the only column.
  const separator = findMostEven(SEPARATORS, others);
  if (countEvenlyCut(others, separator) > others.length / 2) return separator;
  return [lines[0], ...others].some((line) => line?.includes(",")) ? "," : NO_SEPARATOR;
}

const findMostEven = (separators: readonly string[], lines: readonly string[]): string =>
  separators.reduce((best, other) =>
    countEvenlyCut(lines, other) > countEvenlyCut(lines, best) ? other : best,
  );

function countEvenlyCut(lines: readonly string[], separator: string): number {
  const cuts = lines.map((line) => line.split(separator).length - 1).filter((count) => count > 0);
  return Math.max(0, ...[...Map.groupBy(cuts, (count) => count).values()].map(({ length }) => length));
}

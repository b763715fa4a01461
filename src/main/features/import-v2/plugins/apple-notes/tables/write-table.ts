/** What markdown would take for a sign of its own. */
const SIGNS = /[\\`*_~[\]<>&|$#!]/g;

/** A table in markdown. Notes knows no titles of columns, so the first row stands for them. */
export function writeTable([titles = [], ...rows]: readonly (readonly string[])[]): string {
  return [
    toLine(titles.map(toCell)),
    toLine(titles.map(() => "---")),
    ...rows.map((row) => toLine(row.map(toCell))),
  ].join("\n");
}

const toLine = (cells: readonly string[]): string => `| ${cells.join(" | ")} |`;

const toCell = (text: string): string =>
  text
    .trim()
    .replace(SIGNS, "\\$&")
    .replace(/\s*[\n\u2028]\s*/g, "<br>");

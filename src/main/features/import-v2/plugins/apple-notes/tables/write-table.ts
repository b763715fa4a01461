import { ParagraphStyleType } from "../../../parsing/domain-trees/apple-notes-paragraph.ts";
import { toTarget, writeRun } from "../blocks/write-paragraph.ts";
import type { CharacterRun, NoteParagraph } from "../body/note-paragraph.ts";

/** The lines of a cell. */
export type TableCell = readonly NoteParagraph[];

/** What markdown would take for a sign of its own. */
const SIGNS = /[\\`*_~[\]<>&|$#!]/g;
/** Without the sign that ends its sentence. */
const WEB_ADDRESS = /\b((?:https?:\/\/|www\.)[^\s<>]*[^\s<>?!.,:;'")])/;

/** A table in markdown. Notes knows no titles of columns, so the first row stands for them. */
export function writeTable([titles = [], ...rows]: readonly (readonly TableCell[])[]): string {
  return [
    toLine(titles.map(toCell)),
    toLine(titles.map(() => "---")),
    ...rows.map((row) => toLine(row.map(toCell))),
  ].join("\n");
}

const toLine = (cells: readonly string[]): string => `| ${cells.join(" | ")} |`;

const toCell = (cell: TableCell): string =>
  cell
    .map(writeLine)
    .join("\n")
    .trim()
    .replace(/\s*[\n\u2028]\s*/g, "<br>");

function writeLine({ text, paragraphStyle, characterRuns }: NoteParagraph): string {
  // Its lines are one text, and have no other formatting.
  if (paragraphStyle === ParagraphStyleType.MONOSPACED) return escapeText(text);
  return characterRuns
    .map((run) => {
      const look = takesSigns(run, text)
        ? run
        : { ...run, isBold: false, isItalic: false, isStrikethrough: false };
      return writeRun(look, run.link ? escapeSigns : escapeText);
    })
    .join("");
}

/** Between a letter and a punctuation mark, markdown takes its signs for text. */
function takesSigns({ startOffset, endOffset }: CharacterRun, line: string): boolean {
  const start = line.slice(Math.max(0, startOffset - 1), startOffset + 1);
  const end = line.slice(endOffset - 1, endOffset + 1);
  return !/^\S[^\s\p{L}\p{N}]$/u.test(start) && !/^[^\s\p{L}\p{N}]\S$/u.test(end);
}

/** Markdown would take the escapes in a bare address for a part of it. */
const escapeText = (text: string): string =>
  text
    .split(WEB_ADDRESS)
    .map((part, index) => (index % 2 === 0 ? escapeSigns(part) : writeAddress(part)))
    .join("");

const writeAddress = (address: string): string =>
  `[${escapeSigns(address)}](${toTarget(address.replace(/^www/, "http://$&"))})`;

const escapeSigns = (text: string): string => text.replace(SIGNS, "\\$&");

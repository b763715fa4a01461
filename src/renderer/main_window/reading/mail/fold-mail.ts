import { BLOCK_MARKER } from "../../../../../shared/reading/annotated-text.ts";
import { beginsOtherMail, isPassedOn, isQuotedLine } from "../../../../../shared/reading/quoted-mail.ts";
import type { LoadedRows } from "../document/arrange-rows.ts";
import type { DocumentRow } from "../document/document-row.ts";
import { changeRow } from "../document/fetched-text.ts";
import { drawPlainMail } from "./draw-plain-mail.ts";

type Part = "Quoted text" | "Signature" | null;

/** Shorter quotes between the lines of an answer belong to it. */
const LONG_QUOTE_LINES = 10;
const LONGEST_INTRODUCTION = 300;
const DRAWN_LINE = new RegExp(`(?:^|[\\n${BLOCK_MARKER}])(?:>|-- ?\\n)`);
const SIGNATURE = /^-- ?(?:\n|$)/;

/** What importers write for a mail in which they found no text. */
const NO_TEXT = "[ HTML to MARKDOWN conversion FAILED ]";
const TOLD_NO_TEXT = { text: "There is no text in this mail that could be read.", blocks: [], marks: [] };

/** The same row for the same changes: what its reader has opened hangs on it. */
const changedRows = new WeakMap<DocumentRow, { readonly key: string; readonly row: DocumentRow }>();

/** Has the quoted text and the signature of a mail closed at first. Its files are listed at its top. */
export function foldMail(rows: LoadedRows): LoadedRows {
  const mail = rows[0]?.mail;
  if (!mail) return rows;
  const parts = findParts(rows, mail.isForwarded);
  // Of a mail that consists of nothing else, it is what there is to read.
  const hasOwnText = rows.some((row, index) => row && isText(row) && !parts[index]);
  const files = rows.flatMap((row) => (row && isFile(row) ? row.attachments : []));
  return rows.map((row, index) => {
    if (!row) return row;
    if (index === 0) return change(row, { attachments: files });
    if (isFile(row)) return change(row, { attachments: [], isSilent: true });
    return change(row, { aside: hasOwnText ? parts[index]! : null });
  });
}

function findParts(rows: LoadedRows, isForwarded: boolean): Part[] {
  let rest: Part = null;
  const parts = rows.map((row, index): Part => {
    if (!row || !isText(row)) return null;
    const isQuoted = isQuote(row, rows[index + 1]);
    if (rest !== "Quoted text") {
      if (!isForwarded && beginsOtherMail(row.source) && !isPassedOn(row.source)) rest = "Quoted text";
      else if (SIGNATURE.test(row.source)) rest = "Signature";
      else if (isQuoted) rest = null;
    }
    return rest ?? (isQuoted ? "Quoted text" : null);
  });
  const ownEnd = parts.findLastIndex((part, index) => part === null && rows[index] && isText(rows[index]));
  return parts.map((part, index) => (part && index < ownEnd && isShort(rows[index]!) ? null : part));
}

/** Below the mail and its envelope lie its paragraphs and its files. */
const isText = ({ depth, hasText }: DocumentRow): boolean => depth > 1 && hasText;

const isFile = ({ attachments, hasText }: DocumentRow): boolean => attachments.length > 0 && !hasText;

const isShort = ({ source }: DocumentRow): boolean => source.split("\n").length < LONG_QUOTE_LINES;

/** With the line before it that says who wrote it when, in whatever language. */
function isQuote({ source }: DocumentRow, next?: DocumentRow): boolean {
  const lines = source.split("\n");
  const start = lines.findIndex(isQuotedLine);
  if (start < 0) return next !== undefined && isQuotedLine(next.source) && isIntroduction(source);
  const isWhole = lines.slice(start).every((line) => isQuotedLine(line) || !line.trim());
  return isWhole && (start === 0 || isIntroduction(lines.slice(0, start).join("\n")));
}

const isIntroduction = (text: string): boolean =>
  text.length < LONGEST_INTRODUCTION && /[\d@]/.test(text) && /[:：]\s*$/.test(text);

function change(row: DocumentRow, changes: Partial<DocumentRow>): DocumentRow {
  const key = JSON.stringify(changes);
  const known = changedRows.get(row);
  if (known?.key === key) return known.row;
  const { text, marks } = row.content;
  const drawn = marks.length === 0 && DRAWN_LINE.test(text) ? drawPlainMail(text) : row.content;
  const content = row.source === NO_TEXT ? TOLD_NO_TEXT : drawn;
  const changed = changeRow(row, { ...changes, content });
  changedRows.set(row, { key, row: changed });
  return changed;
}

import { protectFormulas } from "../../../../../shared/markdown/formulas.ts";

/** What would be read as markup inside of a line. */
const INLINE = new RegExp(
  [
    String.raw`\\(?=[!-/:-@[-\x60{-~\n]|$)`,
    "`",
    // An asterisk between blanks is one, and so is the underscore in a name.
    String.raw`(?<!\s)\*|\*(?!\s)`,
    String.raw`(?<![\p{L}\p{N}])_|_(?![\p{L}\p{N}])`,
    "~(?=~)|(?<=~)~",
    String.raw`(?<=\])\(`,
    "<(?=[a-z/!?]|$)",
    String.raw`&(?=#?\w+;)`,
  ].join("|"),
  "giu",
);

/** `[x]: https://a.org`, which tells where a link or a footnote elsewhere leads, and can't be seen itself. */
const EXPLANATION = String.raw`\[(?=(?:[^[\]\\\n]|\\.)+\]:)`;
/** What makes a line more than text: a heading, a quote, a list, an underline of a heading or of a table. */
const LINE_START = new RegExp(
  [
    String.raw`^([ \t]*)(#{1,6}(?=\s|$)|>|[-+*](?=\s|$)|=+(?=[ \t]*$)|-+(?=[ \t]*$)|\|?[ \t]*:?-+:?[ \t]*(?=\|)|${EXPLANATION})`,
    String.raw`^([ \t]*\d{1,9})([.)])(?=\s|$)`,
  ].join("|"),
  "gm",
);

/** Running text so that a reader of Markdown sees exactly this text. References in brackets keep their meaning. */
export function escapeMarkdownText(text: string): string {
  const escaped = text.replace(INLINE, "\\$&");
  if (!text.includes("$") || protectFormulas(text) === text) return escaped;
  return escaped.replaceAll("$", "\\$");
}

/** For finished lines, whose beginnings nothing else has written. */
export function escapeLineStarts(lines: string): string {
  return lines.replace(LINE_START, (_match, blanks = "", sign, number, dot) =>
    number === undefined ? `${blanks}\\${sign.trimStart()}` : `${number}\\${dot}`,
  );
}

/** Readers join the lines of a paragraph unless two blanks keep them apart, and take deep ones after a gap for code. */
export function keepLineEnds(lines: string): string {
  return lines
    .replace(/(?<=\S)[^\S\n]*\n(?=[^\S\n]*\S)/g, "  \n")
    .replace(/(\n[^\S\n]*\n)[^\S\n]+(?=\S)/g, "$1");
}

/** Of a text that is no markup. Signs at its end would only close the heading. */
export function writeMarkdownHeading(level: number, text: string): string {
  return `${"#".repeat(level)} ${escapeMarkdownText(text).replace(/(?<=^|\s)#+$/, "\\$&")}`;
}

/** An address as the target of a link. */
export function toMarkdownTarget(address: string): string {
  const escaped = address
    .replace(/[\n\r]/g, encodeURIComponent)
    .replace(/\\(?=[!-/:-@[-`{-~])|&(?=#?\w+;)/g, "\\$&");
  if (!/^$|^<|[\s()]/.test(escaped)) return escaped;
  return `<${escaped.replace(/[<>]/g, "\\$&")}>`;
}

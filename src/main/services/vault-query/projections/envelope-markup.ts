import { escapeSourceText } from "./escape-source-text.ts";

/** Those without a value are left out. */
type Attributes = Readonly<Record<string, string | undefined>>;

const LINE_BREAKS = /[\n\v\f\r\u0085\u2028\u2029]+/g;
const LINE_END = /\r\n|[\n\v\f\r\u0085\u2028\u2029]/;

/** An element over several lines. */
export function element(name: string, attributes: Attributes, body: readonly string[]): string[] {
  const written = Object.entries(attributes).flatMap(([key, value]) =>
    value === undefined ? [] : ` ${key}="${escapeAttribute(value)}"`,
  );
  return [`<${name}${written.join("")}>`, ...body.map((line) => line && `  ${line}`), `</${name}>`];
}

/** An element on a line of its own; none without a text. */
export function lineElement(name: string, text: string | undefined): string[] {
  return text === undefined ? [] : [`<${name}>${toOneLine(escapeSourceText(text).text)}</${name}>`];
}

export function linesOf(text: string): string[] {
  return text.split(LINE_END);
}

/** A row of a table whose columns are parted by " | ". */
export function tableRow(...cells: readonly string[]): string {
  return cells.join(" | ");
}

export function escapeCell(text: string, { isEscaped = false } = {}): string {
  const safe = isEscaped ? text : escapeSourceText(text).text;
  return toOneLine(safe).replaceAll("|", "\\|");
}

function escapeAttribute(value: string): string {
  return toOneLine(escapeSourceText(value).text).replaceAll('"', "&quot;");
}

function toOneLine(text: string): string {
  return text.replace(LINE_BREAKS, " ");
}

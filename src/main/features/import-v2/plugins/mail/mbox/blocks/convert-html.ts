import type { EmailParser } from "../../email-parser/email-parser.ts";
import { preset } from "../../email-parser/presets.ts";
import { type WrittenText, writeText } from "../../email-parser/write-text.ts";

export type ConvertedHtml = WrittenText;

let parser: EmailParser | undefined;

/** The text of a mail that was written as a page. */
export function convertHtml(html: string): ConvertedHtml {
  parser ??= preset("mbox-archive");
  return writeText(parser, html);
}

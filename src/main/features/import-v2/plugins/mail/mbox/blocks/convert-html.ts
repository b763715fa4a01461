import type { EmailParser } from "../../email-parser/email-parser.ts";
import { preset } from "../../email-parser/presets.ts";

export interface ConvertedHtml {
  /** Missing when the parser could make nothing of it. */
  readonly versions?: { readonly markdown: string; readonly plainText: string } | undefined;
  readonly failure?: string | undefined;
}

let parser: EmailParser | undefined;

/** The text of a mail that was written as a page. */
export function convertHtml(html: string): ConvertedHtml {
  parser ??= preset("mbox-archive");
  const { data, error } = parser.processSync(html);
  const { markdown, plainText } = data?.metadata.contentVersions ?? {};
  if (markdown === undefined || plainText === undefined) return { failure: error?.message };
  return { versions: { markdown, plainText } };
}

import type { EmailParser } from "./email-parser.ts";
import { splitHtml } from "./split-html.ts";

export interface WrittenText {
  /** Missing when the parser could make nothing of the mail. */
  readonly versions?: { readonly markdown: string; readonly plainText: string };
  readonly failure?: string | undefined;
}

/** What there is to read in a mail, however large it is. The parser has to write markdown. */
export function writeText(parser: EmailParser, html: string): WrittenText {
  const written: { markdown: string; plainText: string }[] = [];
  for (const part of splitHtml(html)) {
    const { data, error } = parser.processSync(part);
    const versions = data?.metadata.contentVersions;
    if (!versions) return { failure: error?.message };
    written.push(versions);
  }
  const join = (version: "markdown" | "plainText") =>
    written
      .map((part) => part[version])
      .filter(Boolean)
      .join("\n\n");
  return { versions: { markdown: join("markdown"), plainText: join("plainText") } };
}

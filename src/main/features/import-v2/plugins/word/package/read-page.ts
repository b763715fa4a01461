import PostalMime from "postal-mime";
import { decodePage } from "../../../../../libs/decode-page.ts";
import { FormattedText } from "../../mail/email-parser/markdown/formatted-text.ts";
import { convertHtml } from "../../mail/mbox/blocks/convert-html.ts";
import { splitContentIntoParagraphs } from "../../mail/split-content-into-paragraphs.ts";

/** The paragraphs of a web page as Markdown, read like those of a mail. Nothing for what is no page. */
export async function readPage(bytes: Buffer, contentType = ""): Promise<readonly string[] | undefined> {
  const html = await findHtml(bytes, contentType);
  const { versions } = html?.trim() ? convertHtml(html) : {};
  if (!versions) return undefined;
  const { markdown, noted } = versions;
  const formatted = noted === undefined ? undefined : new FormattedText(noted);
  return splitContentIntoParagraphs(markdown).map((text) => formatted?.writeParagraph(text) ?? text);
}

/** A page that was saved with its pictures is built like a mail. */
async function findHtml(bytes: Buffer, contentType: string): Promise<string | undefined> {
  if (/html/i.test(contentType)) return decodePage(bytes, undefined);
  return contentType === "message/rfc822" ? (await PostalMime.parse(bytes)).html : undefined;
}

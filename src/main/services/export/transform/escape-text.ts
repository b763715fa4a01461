import { escapeMarkdownText } from "./escape-markdown.ts";
import { escapeXmlText } from "./escape-xml.ts";

/** Text between annotations. Pages of HTML are escaped as a whole when they are written. */
export function escapeText(text: string, targetFormat: string, isCode: boolean): string {
  if (targetFormat === "enex") return escapeXmlText(text);
  return targetFormat === "markdown" && !isCode ? escapeMarkdownText(text) : text;
}

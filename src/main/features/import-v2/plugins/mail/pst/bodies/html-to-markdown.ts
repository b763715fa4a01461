import { createEmailParser } from "../../email-parser/email-parser.ts";
import { cleanTextEncoding } from "../../email-parser/plugins/clean-text-encoding.ts";
import { generateMarkdown } from "../../email-parser/plugins/generate-markdown.ts";
import { normalizeWhitespace } from "../../email-parser/plugins/normalize-whitespace.ts";
import { removeNonContentElements } from "../../email-parser/plugins/remove-non-content-elements.ts";
import { removePreviewText } from "../../email-parser/plugins/remove-preview-text.ts";
import { securityHardening } from "../../email-parser/plugins/security-hardening.ts";

const parser = createEmailParser()
  .use(securityHardening)
  .use(removeNonContentElements)
  .use(removePreviewText)
  .use(cleanTextEncoding)
  .use(normalizeWhitespace, { trimText: false })
  // Its pictures are attachments, or lie on the internet.
  .use(generateMarkdown, { includeImages: false, extractPrimaryContent: false });

/** What a reader of the mail sees. Nothing for one of nothing but pictures. */
export function htmlToMarkdown(html: string): string | undefined {
  const { data } = parser.processSync(html);
  return data?.metadata.contentVersions?.markdown.trim() || undefined;
}

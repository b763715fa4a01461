import { createEmailParser } from "../../email-parser/email-parser.ts";
import { cleanTextEncoding } from "../../email-parser/plugins/clean-text-encoding.ts";
import { generateMarkdown } from "../../email-parser/plugins/generate-markdown.ts";
import { normalizeWhitespace } from "../../email-parser/plugins/normalize-whitespace.ts";
import { removeNonContentElements } from "../../email-parser/plugins/remove-non-content-elements.ts";
import { removePreviewText } from "../../email-parser/plugins/remove-preview-text.ts";
import { securityHardening } from "../../email-parser/plugins/security-hardening.ts";
import { type WrittenText, writeText } from "../../email-parser/write-text.ts";

const parser = createEmailParser()
  // The text of forms is to be read, too.
  .use(securityHardening, { removeForms: false })
  .use(removeNonContentElements)
  .use(removePreviewText)
  .use(cleanTextEncoding)
  .use(normalizeWhitespace, { trimText: false })
  // Its pictures are attachments, or lie on the internet.
  .use(generateMarkdown, { includeImages: false, extractPrimaryContent: false, notesFormats: true });

/** What a reader of the mail sees. Nothing for one of nothing but pictures. */
export function htmlToMarkdown(html: string): WrittenText["versions"] {
  const { versions } = writeText(parser, html);
  return versions?.markdown ? versions : undefined;
}

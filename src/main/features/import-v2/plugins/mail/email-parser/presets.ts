import { createEmailParser, type EmailParser } from "./email-parser.ts";
import { cleanTextEncoding } from "./plugins/clean-text-encoding.ts";
import { type GenerateMarkdownOptions, generateMarkdown } from "./plugins/generate-markdown.ts";
import { handleExternalMedia } from "./plugins/handle-external-media.ts";
import { identifyEmailPatterns } from "./plugins/identify-email-patterns.ts";
import { manageLinkUrls } from "./plugins/manage-link-urls.ts";
import { normalizeWhitespace } from "./plugins/normalize-whitespace.ts";
import { removeNonContentElements } from "./plugins/remove-non-content-elements.ts";
import { removePreviewText } from "./plugins/remove-preview-text.ts";
import { sanitizeOutput } from "./plugins/sanitize-output.ts";
import { securityHardening } from "./plugins/security-hardening.ts";

const PRESETS = { basic, full, "ml-ready": mlReady, security, "mbox-archive": mboxArchive };

export type PresetName = keyof typeof PRESETS;

/** A new parser that is ready for use. */
export function preset(name: PresetName): EmailParser {
  if (!Object.hasOwn(PRESETS, name)) throw new Error(`Unknown preset: ${name}`);
  return PRESETS[name]();
}

/** Plain conversion. */
export function basic(): EmailParser {
  return createEmailParser()
    .use(removeNonContentElements)
    .use(normalizeWhitespace)
    .use(generateMarkdown, { extractPrimaryContent: false, stripSignatures: false });
}

export function full(): EmailParser {
  return analyzing({});
}

/** Text to learn from. */
export function mlReady(): EmailParser {
  return analyzing({ includeImages: false, preserveTables: false });
}

/** For looking into what a mail is up to. */
export function security(): EmailParser {
  return analyzing({
    includeImages: false,
    includeLinks: false,
    includeTrackingPixels: true,
    stripSignatures: false,
  });
}

function analyzing(options: GenerateMarkdownOptions): EmailParser {
  return createEmailParser()
    .use(removeNonContentElements)
    .use(identifyEmailPatterns)
    .use(normalizeWhitespace)
    .use(generateMarkdown, options);
}

/** For the mails of an archive. Links and images are catalogued, and the markdown holds only what there is to read. */
export function mboxArchive(): EmailParser {
  return (
    createEmailParser()
      // Some mails are forms from top to bottom. Their text stays, and the sanitizer takes the rest.
      .use(securityHardening, { removeForms: false })
      .use(removeNonContentElements)
      .use(removePreviewText)
      .use(manageLinkUrls)
      .use(identifyEmailPatterns)
      .use(handleExternalMedia)
      .use(cleanTextEncoding)
      .use(normalizeWhitespace, { trimText: false })
      .use(generateMarkdown, { includeImages: false, includeLinks: false, notesFormats: true })
      .use(sanitizeOutput)
  );
}

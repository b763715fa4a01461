import type { EmailParser } from "./email-parser.ts";
import { splitHtml } from "./split-html.ts";

interface TextVersions {
  readonly markdown: string;
  readonly plainText: string;
  /** For `FormattedText`, where the markdown leaves out formats. */
  readonly noted?: string | undefined;
  /** It says nothing but what the pictures are called: a plain text beside it may say more. */
  readonly isOfPictures?: boolean | undefined;
}

export interface WrittenText {
  /** Missing when the parser could make nothing of the mail. */
  readonly versions?: TextVersions;
  readonly failure?: string | undefined;
}

/** What there is to read in a mail, however large it is. The parser has to write markdown. */
export function writeText(parser: EmailParser, html: string): WrittenText {
  const written: TextVersions[] = [];
  for (const part of splitHtml(html)) {
    const { data, error } = parser.processSync(part);
    const versions = data?.metadata.contentVersions;
    if (!versions) return { failure: error?.message };
    written.push(versions);
  }
  const join = (textOf: (part: TextVersions) => string) => written.map(textOf).filter(Boolean).join("\n\n");
  return {
    versions: {
      markdown: join(({ markdown }) => markdown),
      plainText: join(({ plainText }) => plainText),
      ...(written.some(({ noted }) => noted) && { noted: join(({ noted, markdown }) => noted ?? markdown) }),
      ...(written.every(({ isOfPictures }) => isOfPictures) && { isOfPictures: true }),
    },
  };
}

import type PostalMime from "postal-mime";
import { decodeWords } from "postal-mime";
import type { MimeFile } from "./read-mime.ts";

interface HeaderField {
  readonly parsed: {
    readonly value: string;
    readonly params: { readonly filename?: string; readonly name?: string };
  };
}

/** What the parser leaves behind of a part, of which its types say nothing. */
interface MimePart {
  readonly contentType: HeaderField & { readonly multipart: string | false };
  readonly contentDisposition: HeaderField;
  readonly content: ArrayBuffer | null;
  readonly childNodes: readonly MimePart[];
}

const rootOf = (parser: PostalMime) => (parser as unknown as { readonly root: MimePart }).root;

/** Whether a message should have parts, but the line that separates them was never met. */
export function lacksParts(parser: PostalMime): boolean {
  const { contentType, childNodes } = rootOf(parser);
  return contentType.multipart !== false && childNodes.length === 0;
}

/**
 * Texts that were sent as files to be shown within the mail. The parser takes them for nothing but text of the mail, so
 * that their names would be lost.
 */
export function findTextFiles(parser: PostalMime): MimeFile[] {
  // Some programs give a name to the text of the mail itself, which comes first.
  const [, ...others] = findShownParts(rootOf(parser)).filter(({ type }) => TEXT_TYPE.test(type));
  return others.flatMap(({ type, name, content, isVersion }) =>
    name && content && !isVersion
      ? [{ filename: decodeWords(name), mimeType: type, content: Buffer.from(content) }]
      : [],
  );
}

/**
 * Whether a mail was typed and merely holds a page as well, such as the footer of a mailing list. As a page, it would
 * lose its spaces.
 */
export function isMostlyTyped(parser: PostalMime): boolean {
  let typedBytes = 0;
  let pageBytes = 0;
  for (const { type, name, content, isVersion } of findShownParts(rootOf(parser))) {
    const size = content?.byteLength ?? 0;
    const isFile = name && type === "text/html";
    if (type === "text/plain") typedBytes += isVersion ? 0 : size;
    else if (!isFile) pageBytes += size;
  }
  return typedBytes > pageBytes;
}

const TEXT_TYPE = /^text\/(?:plain|html)$/;
const SHOWN_TYPE = /^(?:text\/(?:plain|html)|message\/rfc822)$/;

interface ShownPart {
  readonly type: string;
  readonly name: string | undefined;
  readonly content: ArrayBuffer | null;
  /** Another part says the same in another form. */
  readonly isVersion: boolean;
}

function findShownParts(part: MimePart, isVersion = false): ShownPart[] {
  const { contentType, contentDisposition, content, childNodes } = part;
  const { value: type, params } = contentType.parsed;
  const isShown = SHOWN_TYPE.test(type) && contentDisposition.parsed.value !== "attachment";
  const name = contentDisposition.parsed.params.filename || params.name;
  if (isShown) return [{ type, name, content, isVersion }];
  return childNodes.flatMap((child) => findShownParts(child, contentType.multipart === "alternative"));
}

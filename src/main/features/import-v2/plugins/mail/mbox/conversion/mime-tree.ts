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
  const [, ...others] = findTexts(rootOf(parser));
  return others.flatMap(({ part: { contentType, contentDisposition, content }, isVersion }) => {
    const name = contentDisposition.parsed.params.filename || contentType.parsed.params.name;
    if (!name || !content || isVersion) return [];
    const { value: mimeType } = contentType.parsed;
    return [{ filename: decodeWords(name), mimeType, content: Buffer.from(content) }];
  });
}

interface FoundText {
  readonly part: MimePart;
  /** Another part says the same in another form. */
  readonly isVersion: boolean;
}

function findTexts(part: MimePart, isVersion = false): FoundText[] {
  const { contentType, contentDisposition, childNodes } = part;
  const isText = /^text\/(?:plain|html)$/.test(contentType.parsed.value);
  if (isText && contentDisposition.parsed.value !== "attachment") return [{ part, isVersion }];
  return childNodes.flatMap((child) => findTexts(child, contentType.multipart === "alternative"));
}

import { decodeWords } from "postal-mime";
import { decodeText } from "../../../../../../../../shared/decode-text.ts";

const ADDRESS_CHARACTERS = /[\w.%+@-]+/g;
const ADDRESS = /[a-z0-9._%+-]+@[a-z0-9.-]+\.[a-z]{2,}/gi;
/** No mail system takes a longer one, and testing it would take minutes. */
const MAX_ADDRESS_LENGTH = 320;

/**
 * The text of a header value that has one character for each byte. Headers should be ASCII, but newer programs write UTF-8
 * all the same, and old ones what their computer uses.
 */
export function decodeHeaderField(value: string): string {
  const text = /[\x80-\xff]/.test(value) ? decodeText(Buffer.from(value, "latin1")) : value;
  return text.includes("=?") ? decodeWords(text) : text;
}

export function decodeAllHeaders(headers: ReadonlyMap<string, readonly string[]>): Map<string, string[]> {
  return new Map(Array.from(headers, ([name, values]) => [name, values.map(decodeHeaderField)]));
}

export function extractEmailAddresses(text: string): string[] {
  const candidates = text.match(ADDRESS_CHARACTERS) ?? [];
  return candidates.flatMap((candidate) =>
    candidate.length <= MAX_ADDRESS_LENGTH ? (candidate.match(ADDRESS) ?? []) : [],
  );
}

export function extractContentTypeInfo(value: string): { mediaType: string; boundary: string | undefined } {
  const [mediaType = ""] = value.split(";", 1);
  const [, boundary] = /boundary="?([^";\r\n]+)/i.exec(value) ?? [];
  return { mediaType: mediaType.trim().toLowerCase(), boundary };
}

/** The words of a value, such as the messages that a mail refers to. */
export const splitWords = (value: string | undefined): string[] => value?.split(/\s+/).filter(Boolean) ?? [];

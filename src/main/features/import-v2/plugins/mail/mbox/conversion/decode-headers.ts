import { addressParser, decodeWords } from "postal-mime";
import { decodeText } from "../../../../../../../../shared/decode-text.ts";

function decodeHeaderField(value: string): string {
  const text = decodeBytes(value);
  return text.includes("=?") ? decodeWords(text) : text;
}

/**
 * The text of a header value that has one character for each byte. Headers should be ASCII, but newer programs write UTF-8
 * all the same, and old ones what their computer uses.
 */
const decodeBytes = (value: string): string =>
  /[\x80-\xff]/.test(value) ? decodeText(Buffer.from(value, "latin1")) : value;

export function decodeAllHeaders(headers: ReadonlyMap<string, readonly string[]>): Map<string, string[]> {
  return new Map(Array.from(headers, ([name, values]) => [name, values.map(decodeHeaderField)]));
}

/** Old programs put their computer behind the sign for a hidden list, as in "Undisclosed-Recipient:@example.org;". */
const hasAddress = (text: string): boolean => /[^\s:;<]@/.test(text);

/** The addresses in a header value as it was sent: once names are decoded, their commas would separate people. */
export function readAddresses(value: string): string[] {
  const text = decodeBytes(value);
  const found = addressParser(text, { flatten: true }).flatMap(({ name, address = "" }) => {
    // Of two addresses without a comma between them, and of one that was encoded, the parser makes a name.
    const isNamedByAddress = address !== "" && name.includes(address);
    return [isNamedByAddress ? "" : name, address].filter(hasAddress);
  });
  return found.length > 0 || !hasAddress(text) ? found : [text];
}

export function extractContentTypeInfo(value: string): { mediaType: string; boundary: string | undefined } {
  const [mediaType = ""] = value.split(";", 1);
  const [, boundary] = /boundary="?([^";\r\n]+)/i.exec(value) ?? [];
  return { mediaType: mediaType.trim().toLowerCase(), boundary };
}

/** The words of a value, such as the messages that a mail refers to. */
export const splitWords = (value: string | undefined): string[] => value?.split(/\s+/).filter(Boolean) ?? [];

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

export interface Recipient {
  readonly address: string;
  /** Empty where the mail has none. */
  readonly name: string;
}

/** Everybody in a header value as it was sent: once names are decoded, their commas would separate people. */
export function readAddresses(value: string): Recipient[] {
  const text = decodeBytes(value);
  const found = addressParser(text, { flatten: true }).flatMap(({ name, address = "" }) => {
    // Many programs repeat the address in the name.
    const ownName = address ? name.split(address, 1)[0]!.replace(/[\s(<[]+$/, "") : name;
    if (!hasAddress(ownName)) return { address, name: ownName };
    // Of two addresses without a comma between them, and of one that was encoded, the parser makes a name.
    return [ownName, address].map((each) => ({ address: each, name: "" }));
  });
  const people = found.filter(({ address }) => hasAddress(address));
  return people.length > 0 || !hasAddress(text) ? people : [{ address: text, name: "" }];
}

/** To whom a mail was sent. */
export function readRecipients(headers: ReadonlyMap<string, readonly string[]>) {
  const [to = [], cc = [], bcc = []] = ["to", "cc", "bcc"].map((name) =>
    (headers.get(name) ?? []).flatMap(readAddresses),
  );
  return {
    to: to.map(({ address }) => address),
    cc: cc.map(({ address }) => address),
    bcc: bcc.map(({ address }) => address),
    recipientNames: { to_names: namesOf(to), cc_names: namesOf(cc), bcc_names: namesOf(bcc) },
  };
}

/** Nothing where none of them has a name. */
const namesOf = (people: readonly Recipient[]): string[] | undefined =>
  people.some(({ name }) => name) ? people.map(({ name }) => name) : undefined;

export function extractContentTypeInfo(value: string): { mediaType: string; boundary: string | undefined } {
  const [mediaType = ""] = value.split(";", 1);
  const [, boundary] = /boundary="?([^";\r\n]+)/i.exec(value) ?? [];
  return { mediaType: mediaType.trim().toLowerCase(), boundary };
}

/** The words of a value, such as the messages that a mail refers to. */
export const splitWords = (value: string | undefined): string[] => value?.split(/\s+/).filter(Boolean) ?? [];

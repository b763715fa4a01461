import { parseInternalAddress } from "../internal-address.ts";
import type { AnnotationAttributes } from "../transform-rule.ts";

/** Such addresses lead to another note, and only the program that has it can follow them. */
export const NOTE_ADDRESS = /^(?:kestrune|evernote):/;
/** Evernote tells what a note is called when it is linked, but exports never hold the id in its address. */
const LINKED_NOTE = /^(?:evernote:\/\/\/view\/|https:\/\/www\.evernote\.com\/shard\/\w+\/nl\/)/;

/** The page to which a link leads, if it does: its name, or the id that its source gives it. */
export function findLinkedPage(url: string, shown: string): string | undefined {
  const address = parseInternalAddress(url);
  if (address) return address.id;
  return LINKED_NOTE.test(url) ? shown : undefined;
}

/** Of a link that was written as `[[Kyoto|the city]]`. */
export const findNamedNote = ({ written }: AnnotationAttributes): string | undefined =>
  /^!?\[\[([^\]|#]+)/.exec(String(written))?.[1];

/** Notes that were files link to each other by their places. */
export function findLinkedFile(url: string): string | undefined {
  if (/^(?:[a-z][a-z\d+.-]*:|[/#?]|$)/i.test(url)) return undefined;
  const path = url.replace(/[?#].*$/s, "");
  try {
    return decodeURIComponent(path);
  } catch {
    return path;
  }
}

/** In an address, the sign would begin the name of a heading. */
export function toPageTarget(path: string): string {
  return path.replace(/[%#]/g, encodeURIComponent);
}

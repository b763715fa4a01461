import { shortenAddresses } from "../../../shared/reading/shorten-addresses.ts";

/** The first characters of a text. Half of a character that takes two units is left out: it would be no text. */
export function beginningOf(text: string, maxLength: number): string {
  return text.length <= maxLength ? text : text.slice(0, maxLength).replace(/[\uD800-\uDBFF]$/, "");
}

/** Files can be huge, and hardly any text consists of more addresses than that. */
const LONGEST_READ = 10;

/** The same of what somebody has written, for whoever reads it: long addresses go before any of its words. */
export function beginningToRead(text: string, maxLength: number): string {
  if (text.length <= maxLength) return text;
  return beginningOf(shortenAddresses(beginningOf(text, maxLength * LONGEST_READ)), maxLength);
}

import type { VcfAddress } from "../parser/vcf-records.ts";

/** In the order of an envelope, without what it says twice. */
export function formatAddress(address: VcfAddress): string {
  const { poBox, extended, street, locality, region, postalCode, country } = address;
  const usual = [street, locality, region, postalCode, country].filter(Boolean);
  const secondLine = isRepeated(extended, usual) ? "" : extended;
  // Some programs write the whole address there.
  const isWhole = usual.length > 1 && usual.every((part) => holdsOnly(part, [secondLine]));
  const parts = isWhole ? [secondLine] : [street, secondLine, locality, region, postalCode, country];
  const box = /^\d+$/.test(poBox) ? `P.O. Box ${poBox}` : poBox;
  return [isRepeated(box, parts) ? "" : box, ...parts].filter(Boolean).join(", ");
}

/** A mere number may be that of a flat, though the same number stands in the street. */
function isRepeated(text: string, parts: readonly string[]): boolean {
  return parts.includes(text) || (/\p{L}/u.test(text) && holdsOnly(text, parts));
}

/** Whether a text stands within one of the parts, or is made up of them. */
function holdsOnly(text: string, parts: readonly string[]): boolean {
  const own = wordsOf(text);
  const others = parts.map(wordsOf).filter((words) => words.trim());
  if (others.some((words) => words.includes(own))) return true;
  // "New York City" goes before "New York".
  const byLength = others.toSorted((one, other) => other.length - one.length);
  return byLength.reduce((rest, words) => rest.replace(words, " "), own).trim() === "";
}

/** Between blanks, so that "Ann" isn't found in "Annex". */
function wordsOf(text: string): string {
  const words =
    text
      .toLowerCase()
      .replaceAll(".", "")
      .match(/[\p{L}\p{M}\p{N}]+/gu) ?? [];
  return ` ${words.join(" ")} `;
}

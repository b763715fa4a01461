/**
 * Which of the headings a link means; -1 for none. Some programs write them as they are, others in small letters with
 * hyphens. The second of two equal ones ends with "-1" then.
 */
export function placeOfHeading(titles: readonly string[], name: string): number {
  const letters = titles.map(toLetters);
  // "Kyoto#Temples#Gardens" names the headings above it, too.
  const wanted = name.slice(name.lastIndexOf("#") + 1);
  const place = letters.indexOf(toLetters(wanted));
  const [, repeated, count] = /^(.+)-(\d+)$/s.exec(wanted) ?? [];
  if (place >= 0 || repeated === undefined) return place;
  const equal = [...letters.keys()].filter((index) => letters[index] === toLetters(repeated));
  return equal[Number(count)] ?? -1;
}

const toLetters = (text: string): string =>
  text
    .normalize("NFKC")
    .toLowerCase()
    .replace(/[^\p{L}\p{M}\p{N}]/gu, "");

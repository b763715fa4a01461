/** Accents of Latin, Greek and Cyrillic letters. What stands above or below those of other writings changes the word. */
const ACCENTS = /[\u0300-\u036f]/g;
/** What stands behind a letter where no single character has both. */
const COMMON_ACCENTS = [
  ..."\u0300\u0301\u0302\u0303\u0304\u0306\u0307\u0308\u030a\u030b\u030c\u0323\u0327\u0328",
];
const MAY_HAVE_ACCENTS = /[\p{Script=Latin}\p{Script=Greek}\p{Script=Cyrillic}]/u;
/** Letters that have theirs within them. */
const BARE_LETTERS: Readonly<Record<string, string>> = { ł: "l", ø: "o", đ: "d", ħ: "h", ŧ: "t", ı: "i" };
const ACCENTED_RANGES = [
  [0xc0, 0x250],
  [0x370, 0x530],
  [0x1e00, 0x2000],
] as const;

export interface AccentedForms {
  /** Single characters, the bare letter first. */
  readonly composed: readonly string[];
  /** The letter with its accents behind it, also those that no single character has. */
  readonly decomposed: readonly string[];
}

/** In small letters: "München" and "Munchen" are the same here. */
export function withoutAccents(text: string): string {
  const small = text.toLowerCase();
  if (/^[\s -~]*$/.test(small)) return small;
  const bare = small.normalize("NFD").replace(ACCENTS, "").normalize("NFC");
  return bare.replace(/[łøđħŧı]/g, (letter) => BARE_LETTERS[letter]!);
}

let accentedLetters: ReadonlyMap<string, readonly string[]> | undefined;

/** How a text may hold a small letter that has no accent here. */
export function accentedFormsOf(letter: string): AccentedForms {
  accentedLetters ??= groupAccentedLetters();
  const accented = accentedLetters.get(letter) ?? [];
  if (!MAY_HAVE_ACCENTS.test(letter)) return { composed: [letter], decomposed: [letter] };
  const behind = COMMON_ACCENTS.map((accent) => letter + accent);
  const apart = accented.map((each) => each.normalize("NFD"));
  return { composed: [letter, ...accented], decomposed: [...new Set([letter, ...behind, ...apart])] };
}

function groupAccentedLetters(): ReadonlyMap<string, readonly string[]> {
  const letters = ACCENTED_RANGES.flatMap(([start, end]) =>
    Array.from({ length: end - start }, (_, index) => String.fromCodePoint(start + index)),
  );
  // The small form of "İ" is two characters, and the index keeps it large.
  const isSmall = (letter: string) => letter === letter.toLowerCase() || letter === "İ";
  const accented = letters.filter((letter) => isSmall(letter) && letter !== withoutAccents(letter));
  return Map.groupBy(accented, withoutAccents);
}

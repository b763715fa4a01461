const ROMAN_DIGITS: Readonly<Record<string, number>> = { i: 1, v: 5, x: 10, l: 50 };

/** The numbers and letters of a document's lists, each kind of which goes on by itself. */
export class ListNumbers {
  readonly #last = new Map<string, number>();

  /** Whether a marker is the first of its kind or follows on from the last one. Signs always begin an item. */
  beginsItem(marker: string | undefined): boolean {
    const values = valuesOf(marker);
    return (
      values.length === 0 || values.some(([kind, value]) => value === 1 || this.#last.get(kind) === value - 1)
    );
  }

  note(marker: string | undefined): void {
    for (const [kind, value] of valuesOf(marker)) this.#last.set(kind, value);
  }
}

/** By each way to read it: "i" is a letter and a Roman number. */
function valuesOf(marker = ""): readonly (readonly [kind: string, value: number])[] {
  const [text = ""] = /\d+|[a-z]+/i.exec(marker) ?? [];
  if (text === "") return [];
  const kindOf = (name: string) => marker.replace(text, name);
  if (/^\d/.test(text)) return [[kindOf("1"), Number(text)]];
  const lower = text.toLowerCase();
  const isUpper = text !== text.toLowerCase();
  const letter = [kindOf(isUpper ? "A" : "a"), lower.codePointAt(0)! - 96] as const;
  const roman = [kindOf(isUpper ? "I" : "i"), readRoman(lower)] as const;
  return [...(lower.length === 1 ? [letter] : []), ...(/^[ivx]+$/.test(lower) ? [roman] : [])];
}

/** Of small letters. */
export function readRoman(text: string): number {
  const digits = Array.from(text, (letter) => ROMAN_DIGITS[letter]!);
  return digits.reduce(
    (sum, digit, index) => (digit < (digits[index + 1] ?? 0) ? sum - digit : sum + digit),
    0,
  );
}

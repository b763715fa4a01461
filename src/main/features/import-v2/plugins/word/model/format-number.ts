const ROMAN: readonly (readonly [number, string])[] = [
  [1000, "m"],
  [900, "cm"],
  [500, "d"],
  [400, "cd"],
  [100, "c"],
  [90, "xc"],
  [50, "l"],
  [40, "xl"],
  [10, "x"],
  [9, "ix"],
  [5, "v"],
  [4, "iv"],
  [1, "i"],
];
const MAX_ROMAN = 3999;
const MAX_LETTERS = 26 * 10;

/** The number of an item as Word writes it in one of its formats. Those of other scripts are shown as digits. */
export function formatNumber(value: number, format: string): string {
  switch (format) {
    case "none":
      return "";
    case "decimalZero":
      return String(value).padStart(2, "0");
    case "lowerLetter":
      return toLetters(value);
    case "upperLetter":
      return toLetters(value).toUpperCase();
    case "lowerRoman":
      return toRoman(value);
    case "upperRoman":
      return toRoman(value).toUpperCase();
    default:
      return String(value);
  }
}

/** After z come aa, bb and cc. */
function toLetters(value: number): string {
  if (value < 1 || value > MAX_LETTERS) return String(value);
  const letter = String.fromCharCode("a".charCodeAt(0) + ((value - 1) % 26));
  return letter.repeat(Math.ceil(value / 26));
}

function toRoman(value: number): string {
  if (value < 1 || value > MAX_ROMAN) return String(value);
  let rest = value;
  let roman = "";
  for (const [size, sign] of ROMAN) {
    roman += sign.repeat(Math.floor(rest / size));
    rest %= size;
  }
  return roman;
}

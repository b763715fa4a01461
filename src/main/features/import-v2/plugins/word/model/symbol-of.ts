import { codePoint } from "dingbat-to-unicode";

const WINGDINGS = "Wingdings";
/** The signs that documents use most, in forms that most fonts have. */
const USUAL_WINGDINGS: Readonly<Record<number, string>> = {
  108: "●",
  110: "■",
  111: "□",
  113: "❑",
  167: "▪",
  168: "☐",
  183: "•",
  216: "➢",
  224: "→",
  232: "➔",
  251: "✗",
  252: "✓",
  253: "☒",
  254: "☑",
};
/** Where fonts keep signs of their own: what they show there is no letter anywhere else. */
const OWN_SIGN = /[\p{Co}\p{Cs}]/u;
/** In these, the last two digits are the sign's place in a font that holds nothing else. */
const SIGNS_BY_PLACE = /[\uF000-\uF0FF]/g;
const PLACES = 0x100;
const UNKNOWN = "\uFFFD";

/** A sign that a document names by its hexadecimal number in a font. */
export function symbolOf(number = "", font = WINGDINGS): string {
  const code = Number.parseInt(number, 16);
  return code > 0 && code <= 0x10ffff ? readSign(String.fromCodePoint(code), font) : UNKNOWN;
}

/** Some programs write such signs into the text itself. */
export const withSymbols = (text: string, font: string): string =>
  text.replace(SIGNS_BY_PLACE, (sign) => readSign(sign, font));

function readSign(sign: string, font: string): string {
  const code = sign.codePointAt(0)!;
  const place = OWN_SIGN.test(sign) ? code % PLACES : code;
  const usual = font === WINGDINGS ? USUAL_WINGDINGS[place] : undefined;
  const read = usual ?? codePoint(font, place)?.string ?? sign;
  return OWN_SIGN.test(read) ? UNKNOWN : read;
}

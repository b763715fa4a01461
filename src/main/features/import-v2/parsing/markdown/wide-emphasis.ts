import type { Root } from "mdast";
import { unprotectPass } from "../../../../../../shared/markdown/protected-text.ts";

const WIDE = String.raw`[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Hangul}]`;
const SIGNS = "、。，．：；！？…—～％“”‘’「」『』（）《》〈〉【】〔〕\"'.,:;!?%()";
const SIGN = `[${SIGNS.replace(/[[\]\\-]/g, "\\$&")}]`;
const LINK_END = String.raw`\]\([^()\s]*\)`;
/** A sign inside of bold text, at its beginning behind a letter or at its end before one. */
const HIDDEN_EDGE = new RegExp(`(?<=${WIDE}\\*\\*)${SIGN}|${SIGN}(?=\\*\\*${WIDE})(?<!${LINK_END})`, "gu");
/** Characters for private use, which a parser takes for letters. */
const FIRST_STAND_IN = 0xf5c0;
const STAND_INS = new RegExp(
  `[${String.fromCharCode(FIRST_STAND_IN)}-${String.fromCharCode(FIRST_STAND_IN + SIGNS.length - 1)}]`,
  "g",
);

/**
 * Markdown finds the ends of bold text by the blanks between words. Chinese, Japanese and Korean have none there, so
 * that "**重点：**内容" would keep its asterisks. Each character stays at its place.
 */
export function protectWideEmphasis(text: string): string {
  if (!text.includes("**") || text.search(STAND_INS) >= 0) return text;
  return text.replace(HIDDEN_EDGE, (sign) => String.fromCharCode(FIRST_STAND_IN + SIGNS.indexOf(sign)));
}

export function unprotectWideEmphasis(tree: Root): void {
  unprotectPass(tree, (text) =>
    text.replace(STAND_INS, (standIn) => SIGNS[standIn.charCodeAt(0) - FIRST_STAND_IN]!),
  );
}

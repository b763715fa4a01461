import { hasTooMuchMarkup } from "../../../../../shared/markdown/has-too-much-markup.ts";
import { CONVERSION_DEFAULTS, convertMarkdownToTelegram } from "./convert-markdown-to-telegram.ts";
import { parseAnswer } from "./parse-answer.ts";
import { splitAnswer } from "./split-answer.ts";
import { type AnswerPiece, toPlainPieces } from "./split-message.ts";

export interface AnswerToFormat {
  readonly markdown: string;
  /** How long a piece may be. */
  readonly limit: number;
}

const PLAIN = { preserveEntities: false, escapeSpecialChars: false };

/** Writes an answer for Telegram, in pieces that can each stand alone. */
export function formatAnswer({ markdown, limit }: AnswerToFormat): AnswerPiece[] {
  if (hasTooMuchMarkup(markdown)) return toPlainPieces(markdown, limit);
  const root = parseAnswer(markdown, CONVERSION_DEFAULTS);
  const pieces = splitAnswer(root, (part) => convertMarkdownToTelegram(part).length <= limit).flatMap(
    (part): AnswerPiece[] => {
      const formatted = convertMarkdownToTelegram(part).trim();
      const plain = convertMarkdownToTelegram(part, PLAIN).trim();
      if (formatted.length > limit) return toPlainPieces(plain, limit);
      return formatted ? [{ formatted, plain }] : [];
    },
  );
  // An answer of nothing but pictures would vanish.
  return pieces.length > 0 ? pieces : toPlainPieces(markdown, limit);
}

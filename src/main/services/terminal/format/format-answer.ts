import { hasTooMuchMarkup } from "../../../../../shared/markdown/has-too-much-markup.ts";
import { CONVERSION_DEFAULTS, convertMarkdownToTelegram } from "./convert-markdown-to-telegram.ts";
import { parseAnswer } from "./parse-answer.ts";
import { splitAnswer } from "./split-answer.ts";
import { splitMessage } from "./split-message.ts";

export interface AnswerPiece {
  /** In MarkdownV2. Absent where there is nothing but plain text. */
  readonly formatted?: string;
  readonly plain: string;
}

const PLAIN = { preserveEntities: false, escapeSpecialChars: false };

/** Writes an answer for Telegram, in pieces of at most `limit` characters that can each stand alone. */
export function formatAnswer(markdown: string, limit: number): AnswerPiece[] {
  const asWritten = splitMessage(markdown, limit).map((plain) => ({ plain }));
  if (hasTooMuchMarkup(markdown)) return asWritten;
  const root = parseAnswer(markdown, CONVERSION_DEFAULTS);
  const pieces = splitAnswer(root, (part) => convertMarkdownToTelegram(part).length <= limit).flatMap(
    (part): AnswerPiece[] => {
      const formatted = convertMarkdownToTelegram(part).trim();
      const plain = convertMarkdownToTelegram(part, PLAIN).trim();
      if (formatted.length > limit) return splitMessage(plain, limit).map((text) => ({ plain: text }));
      return formatted ? [{ formatted, plain }] : [];
    },
  );
  // An answer of nothing but pictures would vanish.
  return pieces.length > 0 ? pieces : asWritten;
}

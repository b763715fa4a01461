import { hasTooMuchMarkup } from "../../../../../shared/markdown/has-too-much-markup.ts";
import { CONVERSION_DEFAULTS } from "./convert-markdown-to-telegram.ts";
import { parseAnswer } from "./parse-answer.ts";
import { renderTelegram } from "./render-telegram.ts";
import { splitAnswer } from "./split-answer.ts";
import { splitMessage } from "./split-message.ts";

export interface AnswerPiece {
  /** In MarkdownV2. Absent where there is nothing but plain text. */
  readonly formatted?: string;
  readonly plain: string;
}

const FORMATTED = { hasMarks: true, escapeSpecialChars: true, preserveNewlines: true };
const PLAIN = { hasMarks: false, escapeSpecialChars: false, preserveNewlines: true };

/** Writes an answer for Telegram, in pieces of at most `limit` characters that can each stand alone. */
export function formatAnswer(markdown: string, limit: number): AnswerPiece[] {
  const asWritten = splitMessage(markdown, limit).map((plain) => ({ plain }));
  if (hasTooMuchMarkup(markdown)) return asWritten;
  const root = parseAnswer(markdown, CONVERSION_DEFAULTS);
  const pieces = splitAnswer(root, (part) => renderTelegram(part, FORMATTED).length <= limit).flatMap(
    (part): AnswerPiece[] => {
      const formatted = renderTelegram(part, FORMATTED).trim();
      const plain = renderTelegram(part, PLAIN).trim();
      if (formatted.length > limit) return splitMessage(plain, limit).map((text) => ({ plain: text }));
      return formatted ? [{ formatted, plain }] : [];
    },
  );
  // An answer of nothing but pictures would vanish.
  return pieces.length > 0 ? pieces : asWritten;
}

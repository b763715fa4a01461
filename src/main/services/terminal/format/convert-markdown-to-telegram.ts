import type { Root } from "mdast";
import { type AnswerParsing, parseAnswer } from "./parse-answer.ts";
import { renderTelegram } from "./render-telegram.ts";

export interface ConversionOptions extends AnswerParsing {
  /** Telegram's word for formatting: without it, the text alone is left. */
  readonly preserveEntities: boolean;
  readonly escapeSpecialChars: boolean;
  /** Whether the lines of a paragraph stay apart. */
  readonly preserveNewlines: boolean;
}

export const CONVERSION_DEFAULTS: ConversionOptions = {
  unsupportedTagStrategy: "keep",
  preserveEntities: true,
  escapeSpecialChars: true,
  preserveNewlines: true,
  customTransformers: [],
};

/** Writes Markdown, as a text or read already, in Telegram's own dialect, MarkdownV2. */
export function convertMarkdownToTelegram(
  markdown: string | Root,
  options: Partial<ConversionOptions> = {},
): string {
  const chosen = { ...CONVERSION_DEFAULTS, ...options };
  if (typeof markdown !== "string") return renderTelegram(markdown, chosen);
  return markdown.trim() === "" ? markdown : renderTelegram(parseAnswer(markdown, chosen), chosen);
}

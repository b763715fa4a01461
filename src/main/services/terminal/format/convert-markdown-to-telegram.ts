import { type AnswerParsing, parseAnswer } from "./parse-answer.ts";
import { renderTelegram, type TelegramRendering } from "./render-telegram.ts";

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

/** Writes Markdown in Telegram's own dialect, MarkdownV2. */
export function convertMarkdownToTelegram(
  markdown: string,
  options: Partial<ConversionOptions> = {},
): string {
  if (markdown.trim() === "") return markdown;
  const chosen = { ...CONVERSION_DEFAULTS, ...options };
  return renderTelegram(parseAnswer(markdown, chosen), toRendering(chosen));
}

function toRendering(options: ConversionOptions): TelegramRendering {
  return { ...options, hasMarks: options.preserveEntities };
}

import { shortenAddresses } from "../../../shared/reading/shorten-addresses.ts";

/** In hundredths of a token. */
const COST_OF_ASCII = 27;
/** Many models read numbers digit by digit, and calendars and bills consist of them. */
const COST_OF_DIGIT = 100;
const COST_OF_LETTER = 50;
const COST_OF_IDEOGRAPH = 100;
const COST_OF_TOKEN = 100;
const DIGIT_ZERO = 0x30;
const DIGIT_NINE = 0x39;
const FIRST_IDEOGRAPHIC_CODE = 0x2e80;

export interface TextLimit {
  readonly chars: number;
  readonly tokens: number;
}

function costOf(code: number): number {
  if (code >= DIGIT_ZERO && code <= DIGIT_NINE) return COST_OF_DIGIT;
  if (code < 0x80) return COST_OF_ASCII;
  return code < FIRST_IDEOGRAPHIC_CODE ? COST_OF_LETTER : COST_OF_IDEOGRAPH;
}

/** How many tokens a model will probably make of a text. Whole conversations are counted before each turn, so it is quick. */
export function estimateTokens(text: string): number {
  let cost = 0;
  for (let index = 0; index < text.length; index += 1) cost += costOf(text.charCodeAt(index));
  return Math.ceil(cost / COST_OF_TOKEN);
}

/** As much of a text, from `start` on, as keeps to both limits, without half a character at its end. */
export function takeWithin(text: string, { chars, tokens }: TextLimit, start = 0): string {
  const last = Math.min(text.length, start + chars);
  let left = tokens * COST_OF_TOKEN;
  let end = start;
  while (end < last) {
    left -= costOf(text.charCodeAt(end));
    if (left < 0) break;
    end += 1;
  }
  const part = text.slice(start, end);
  return end < text.length ? part.replace(/[\uD800-\uDBFF]$/, "") : part;
}

/** The same of what somebody has written, for models that read it: long addresses go before any of its words. */
export function takeToRead(text: string, limit: TextLimit): string {
  const part = takeWithin(text, limit);
  return part.length === text.length ? text : takeWithin(shortenAddresses(text), limit);
}

const TOKENS_PER_ASCII_CHARACTER = 0.27;
const TOKENS_PER_LETTER = 0.5;
const TOKENS_PER_IDEOGRAPH = 1;
const FIRST_IDEOGRAPHIC_CODE = 0x2e80;

/** How many tokens a model will probably make of a text. Whole conversations are counted before each turn, so it is quick. */
export function estimateTokens(text: string): number {
  let ascii = 0;
  let ideographs = 0;
  for (let index = 0; index < text.length; index += 1) {
    const code = text.charCodeAt(index);
    if (code < 0x80) ascii += 1;
    else if (code >= FIRST_IDEOGRAPHIC_CODE) ideographs += 1;
  }
  const letters = text.length - ascii - ideographs;
  return Math.ceil(
    ascii * TOKENS_PER_ASCII_CHARACTER + letters * TOKENS_PER_LETTER + ideographs * TOKENS_PER_IDEOGRAPH,
  );
}

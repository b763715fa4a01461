const SHOWN_CHARACTERS = 4;
/** Of a shorter token, four characters would tell too much. */
const MIN_LENGTH_TO_SHOW = 16;

/** Lets its owner recognise a token, and tells others nothing. */
export function maskToken(token: string): string {
  const dots = "•".repeat(8);
  return token.length < MIN_LENGTH_TO_SHOW ? dots : dots + token.slice(-SHOWN_CHARACTERS);
}

/**
 * Estimates four characters as one token, rounded up: five give 2.
 */
const CHARACTERS_PER_TOKEN = 4;

export const estimateTokens = (text: string): number => Math.ceil(text.length / CHARACTERS_PER_TOKEN);

/** What a text says, whatever signs and blanks stand in it. */
export const toWords = (text: string): string =>
  text
    .replace(/[^\p{L}\p{M}\p{N}]+/gu, " ")
    .trim()
    .toLowerCase();

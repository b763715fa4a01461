/** Blocks of a program are closed. People may begin a question with "<skill tree>", or ask it behind such a block. */
export const endsWithTag = (text: string): boolean => /(?:<\/[^<>]+|\/)>\s*$/.test(text);

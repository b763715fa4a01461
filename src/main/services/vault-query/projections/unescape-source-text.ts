const SIGNS: Readonly<Record<string, string>> = {
  "&amp;": "&",
  "&lt;": "<",
  "&gt;": ">",
  "&quot;": '"',
  "&apos;": "'",
  "&#91;": "[",
};

/**
 * What a model has written, in the signs that are meant: it writes as it reads, and texts that could pose as something
 * else are read with entities in them. For texts that it may have read so before it changed them.
 */
export const unescapeSourceText = (text: string): string =>
  text.replace(/&(?:amp|lt|gt|quot|apos|#91);/g, (entity) => SIGNS[entity]!);

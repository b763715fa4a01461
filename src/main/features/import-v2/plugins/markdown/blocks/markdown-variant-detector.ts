const VARIANTS = [
  ["obsidian", /!?\[\[[^[\]\n]+\]\]|^>\s*\[![\w-]+\]|%%|==\S/m],
  ["gfm", /^[^\S\r\n\u2028\u2029]*[-*+][^\S\n]\[[ x]\][^\S\n]|^\|.*\|[^\S\n]*$|~~\S|\[\^[^\]\n]+\]/im],
] as const;

/** Which dialect a text is written in, by the signs that only that one has. */
export const MarkdownVariantDetector = {
  detect: (body: string): string => VARIANTS.find(([, signs]) => signs.test(body))?.[0] ?? "commonmark",
};

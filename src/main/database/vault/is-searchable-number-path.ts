const SEARCHED_NUMBERS = new Set(
  (
    "id ids number numbers no code codes phone phones mobile fax zip postcode postal isbn issn doi " +
    "year price amount total invoice order account reference version"
  ).split(" "),
);

/**
 * Whether people look for the number under these keys by its digits, as an order number or a year. Sizes, counts,
 * times and coordinates would only bring hits that nobody meant.
 */
export function isSearchableNumberPath(path: readonly string[]): boolean {
  const words = path.at(-1)?.match(/\p{Lu}+(?!\p{Ll})|\p{Lu}?\p{Ll}+/gu) ?? [];
  return words.some((word) => SEARCHED_NUMBERS.has(word.toLowerCase()));
}

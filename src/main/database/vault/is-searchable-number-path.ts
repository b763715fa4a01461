const SEARCHED_NUMBERS = new Set(
  (
    "number numbers no code codes phone phones mobile fax zip postcode postal isbn issn doi " +
    "year price amount total invoice account reference version"
  ).split(" "),
);

/**
 * Whether people look for the number under these keys by its digits, as an order number or a year. Sizes, counts, ids,
 * times and coordinates would only bring hits that nobody meant.
 */
export function isSearchableNumberPath(path: readonly string[]): boolean {
  const words = path.at(-1)?.match(/\p{Lu}+(?!\p{Ll})|\p{Lu}?\p{Ll}+/gu) ?? [];
  return SEARCHED_NUMBERS.has(words.at(-1)?.toLowerCase() ?? "");
}

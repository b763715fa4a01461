/**
 * For SQL: the text by which a row of `block` is found. That is its content, but for markup and signs that nobody reads:
 * there, `searched_text` holds what one reads. The text index is made with this: whoever changes it has to add a
 * migration that sets the index up anew.
 */
export const searchedText = (row: string): string => `coalesce(${row}.searched_text, ${row}.content)`;

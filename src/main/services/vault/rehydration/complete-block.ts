import { searchedWordsOf } from "../../../database/vault/searched-words-of.ts";
import type { BlockRow } from "./row-copier.ts";

/**
 * What a vault says by now of a block that was imported. An older one may not tell by which words it is found, and the
 * oldest not even whether it stands in lists.
 */
export function completeBlock(block: BlockRow) {
  const { propertyText, searchedText } = searchedWordsOf(block);
  return {
    property_text: propertyText,
    searched_text: searchedText,
    is_entry: block.is_entry ?? Number(block.container === null),
  };
}

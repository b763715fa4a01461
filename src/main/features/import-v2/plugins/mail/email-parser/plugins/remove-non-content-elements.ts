/*
 * Removes elements by tag name, together with what they contain, from a copy of the tree. The
 * options are turned into one set of names when the plugin is created, and each run reuses it.
 */
import type { SyncEmailParserPlugin } from "../email-parser-plugin.ts";
import { copyTree } from "../tree/copy-tree.ts";
import { removeTags } from "../tree/remove-elements.ts";

export interface RemoveNonContentElementsOptions {
  readonly removeScripts?: boolean;
  readonly removeStyles?: boolean;
  /** With the title and the whole head. */
  readonly removeMeta?: boolean;
  /**
   * A link inside the head disappears with it while removeMeta is on, even if this is false.
   */
  readonly removeLinks?: boolean;
  /** Further tag names. */
  readonly customSelectors?: readonly string[];
}

export function removeNonContentElements({
  removeScripts = true,
  removeStyles = true,
  removeMeta = true,
  removeLinks = false,
  customSelectors = [],
}: RemoveNonContentElementsOptions = {}): SyncEmailParserPlugin {
  const tagNames = new Set([
    ...(removeScripts ? ["script"] : []),
    ...(removeStyles ? ["style"] : []),
    ...(removeMeta ? ["meta", "title", "head"] : []),
    ...(removeLinks ? ["link"] : []),
    ...customSelectors,
  ]);
  return {
    name: "removeNonContentElements",
    priority: 100,
    transform(tree) {
      const copy = copyTree(tree);
      removeTags(copy, tagNames);
      return copy;
    },
  };
}

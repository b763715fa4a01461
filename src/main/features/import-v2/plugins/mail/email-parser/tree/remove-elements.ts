import type { Element, ElementContent, Root, RootContent } from "hast";

/**
 * Takes the elements that pass the test out of the tree, with all that is in them. What that leaves without content
 * goes too. Returns how many passed.
 */
export function removeElements(tree: Root, test: (element: Element) => boolean): number {
  let removed = 0;
  const stays = (node: RootContent): boolean => {
    if (node.type !== "element") return true;
    if (test(node)) {
      removed += 1;
      return false;
    }
    if (node.children.length === 0) return true;
    node.children = node.children.filter(stays) as ElementContent[];
    return node.children.length > 0;
  };
  tree.children = tree.children.filter(stays);
  return removed;
}

export function removeTags(tree: Root, tagNames: ReadonlySet<string>): number {
  return removeElements(tree, ({ tagName }) => tagNames.has(tagName));
}

import type { Element, Root } from "hast";

/** In the order of the document. Much quicker than the visitors for any kind of tree, and mails have many elements. */
export function visitElements(
  parent: Root | Element,
  visitor: (element: Element, parent: Root | Element) => void,
): void {
  for (const child of parent.children) {
    if (child.type !== "element") continue;
    visitor(child, parent);
    visitElements(child, visitor);
  }
}

import type { Element, ElementContent, Root, RootContent } from "hast";

/** Puts what is in the elements that pass the test in their place. */
export function unwrapElements(tree: Root, test: (element: Element) => boolean): void {
  const unwrap = <Node extends RootContent>(node: Node): (Node | ElementContent)[] => {
    if (node.type !== "element") return [node];
    const element: Element = node;
    element.children = element.children.flatMap(unwrap);
    return test(element) ? element.children : [node];
  };
  tree.children = tree.children.flatMap(unwrap);
}

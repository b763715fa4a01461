import type { Root, RootContent } from "hast";
import { keepsLines } from "./keeps-lines.ts";

/** A copy of the tree in which every text is what `change` makes of it. The attributes are those of the tree itself. */
export function mapTexts(tree: Root, change: (text: string, isPreformatted: boolean) => string): Root {
  const copy = <Node extends RootContent>(node: Node, isPreformatted: boolean): Node => {
    if (node.type === "text") return { ...node, value: change(node.value, isPreformatted) };
    if (node.type !== "element") return { ...node };
    const areChildren = keepsLines(node) ?? isPreformatted;
    return { ...node, children: node.children.map((child) => copy(child, areChildren)) };
  };
  return { ...tree, children: tree.children.map((child) => copy(child, false)) };
}

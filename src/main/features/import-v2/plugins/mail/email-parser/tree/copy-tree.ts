/*
 * Makes a copy of a hast tree whose nodes, child lists and attribute lists can be changed without
 * touching the source.
 */
import type { Properties, Root, RootContent } from "hast";

/** Copied by hand, since a structured clone takes ten times as long. */
export function copyTree(tree: Root): Root {
  // Shallow for all but the children: `data` stays one object shared by both trees.
  return { ...tree, children: tree.children.map(copyNode) };
}

function copyNode<Node extends RootContent>(node: Node): Node {
  if (node.type !== "element") return { ...node };
  return { ...node, properties: copyProperties(node.properties), children: node.children.map(copyNode) };
}

function copyProperties(properties: Properties): Properties {
  const copy: Properties = {};
  for (const name in properties) {
    const value = properties[name];
    copy[name] = Array.isArray(value) ? [...value] : value;
  }
  return copy;
}

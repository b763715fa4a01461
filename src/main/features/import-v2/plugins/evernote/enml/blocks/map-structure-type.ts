import type { EnmlNode } from "../enml-node.ts";
import { isCodeBlock } from "./visual-styling.ts";

const STRUCTURE_TYPES: ReadonlyMap<string, string> = new Map([
  ...["h1", "h2", "h3", "h4", "h5", "h6"].map((name) => [name, "heading"] as const),
  ...["ul", "ol", "dl"].map((name) => [name, "list"] as const),
  ["table", "table"],
  ["pre", "code"],
  ["blockquote", "quote"],
  ["hr", "rule"],
]);

/** What kind of text a block is. */
export function mapStructureType(node: EnmlNode): string {
  if (node.type === "enTaskGroup") return "tree";
  if (node.type === "enMedia") return "media";
  if (node.type !== "enmlElement") return "sequence";
  return isCodeBlock(node) ? "code" : (STRUCTURE_TYPES.get(node.name) ?? "sequence");
}

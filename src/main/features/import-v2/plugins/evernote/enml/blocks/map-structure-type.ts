/*
 * Chooses a structure type by the kind of node: lists and task groups are trees, tables are
 * tuples, and the rest, such as paragraphs and pictures, are sequences.
 */
import type { StructureType } from "../../../../framework/structure-type.ts";
import type { EnmlNode } from "../enml-node.ts";

const STRUCTURE_TYPES: ReadonlyMap<string, StructureType> = new Map([
  ...["ul", "ol", "dl"].map((name) => [name, "tree"] as const),
  ["table", "tuple"],
]);

/** How the parts of a block belong together. */
export function mapStructureType(node: EnmlNode): StructureType {
  if (node.type === "enTaskGroup") return "tree";
  return (node.type === "enmlElement" && STRUCTURE_TYPES.get(node.name)) || "sequence";
}

import type { StructureType } from "../framework/structure-type.ts";

const STRUCTURE_TYPES: Readonly<Record<StructureType, true>> = {
  sequence: true,
  set: true,
  tree: true,
  tuple: true,
  graph: true,
};

export function toStructureType(value: string): StructureType {
  return Object.hasOwn(STRUCTURE_TYPES, value) ? (value as StructureType) : "sequence";
}

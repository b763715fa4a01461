/** How the children of a block relate to each other. */
export type StructureType = "sequence" | "set" | "tree" | "tuple" | "graph";

import type { StructureType } from "../../../../framework/structure-type.ts";
import type { EnmlNode } from "../enml-node.ts";

/** A block found in the body of a note, or the one that stands for the note itself. */
export interface DetectedBlock {
  readonly node: EnmlNode;
  readonly structureType: StructureType;
  /** Among the blocks of the note, as they are read. */
  readonly sequence: number;
  /** 1 for a block that stands in no other; 0 for the note. */
  readonly depth: number;
  readonly parent: DetectedBlock | undefined;
  readonly isRoot: boolean;
  /** The children of the node that blocks of their own show. */
  readonly childBlockBoundaries: ReadonlySet<EnmlNode>;
}

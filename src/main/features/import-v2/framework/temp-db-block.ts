import type { StructureType } from "./structure-type.ts";

/** A block in the temporary database of an import; the texts from `annotations_blocks` on hold JSON. */
export interface TempDbBlock {
  /** 0 before insertion. */
  id: number;
  source_uid: string;
  content: string;
  /** Milliseconds since the epoch. */
  ctime: number;
  mtime: number;
  structure_type: StructureType;
  is_boundary: boolean;
  is_entry: boolean;
  /** The parent's `source_uid`; null for a root. */
  container: string | null;
  sequence: number;
  annotations_text: string;
  annotations_blocks: string;
  annotations_marks: string;
  additional_dates: string;
  metadata: string;
}

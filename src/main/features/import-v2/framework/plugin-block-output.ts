import type { BlockMetadata } from "./block-metadata.ts";
import type { StructureType } from "./structure-type.ts";

/** A block as an importer hands it over. */
export interface PluginBlockOutput {
  /** The same in every import of the same source. */
  source_uid: string;
  content: string;
  ctime: Date;
  mtime: Date;
  structure_type: StructureType;
  /** Whether one can go to it by itself: each imported root, entry and folder, and some parts of entries. */
  is_boundary: boolean;
  is_entry: boolean;
  /** The parent's `source_uid`; null for a root. */
  container: string | null;
  sequence: number;
  additional_dates?: Readonly<Record<string, Date>>;
  metadata?: BlockMetadata;
}

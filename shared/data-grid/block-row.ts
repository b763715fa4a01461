/** A block as its vault stores it. */
export interface BlockRow {
  readonly _id: number;
  readonly source_uid: string;
  readonly content: string;
  readonly property_text: string;
  readonly sequence: number;
  readonly ctime: number;
  readonly mtime: number;
  readonly datastore: number;
  readonly structure_type: string;
  readonly container: number | null;
  readonly root_id: number | null;
  readonly annotations_text: string;
  readonly annotations_blocks: string;
  readonly annotations_marks: string;
  readonly metadata: string | null;
  readonly is_boundary: number;
  readonly is_entry: number;
  readonly id_path: string;
  /** Each date of the block by its name, as the text of a JSON object. */
  readonly date_fields: string;
  /** How long its text is, where only the beginning was asked for and it is longer. */
  readonly text_length?: number | null;
}

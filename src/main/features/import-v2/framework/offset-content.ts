/** A structural unit or an embedded object of annotated text. The n-th of them begins at the n-th marker. */
export interface StoredBlock {
  readonly id: string;
  readonly type: string;
  /** The types of the blocks around it, outermost first. */
  readonly parents: readonly string[];
  readonly selfClosing: boolean;
  readonly attributes: Readonly<Record<string, unknown>>;
}

/** Formatting or a reference inside running text. */
export interface StoredMark {
  readonly id: string;
  readonly type: string;
  /** "[start..end)", in UTF-16 code units of the text with its markers. */
  readonly range: string;
  readonly attributes: Readonly<Record<string, unknown>>;
}

/** The annotated text of a block as it is stored. */
export interface OffsetContent {
  /** One U+FFFC stands before the text of each of the `blocks`. */
  readonly text: string;
  readonly blocks: readonly StoredBlock[];
  readonly marks: readonly StoredMark[];
}

/** The form in which a block keeps its part of a Word document. */
export type WordFragment = WordParagraph | WordTable | WordTableRow | WordTableCell | WordNote;

export interface WordParagraph {
  readonly type: "wordParagraph";
  readonly runs: readonly WordFragmentRun[];
  /**
   * Absent or 0 means that the paragraph is no heading.
   */
  readonly headingLevel?: number;
  readonly list?: {
    /**
     * Becomes the depth of the list item as it stands; a heading ignores it.
     */
    readonly level: number;
    /**
     * "number" makes an ordered item, and any other value an unordered one.
     */
    readonly markerType: string;
    /**
     * Goes before start, which is used only when this is absent.
     */
    readonly order?: number;
    readonly start?: number;
    /**
     * The marker as shown, such as "c)", or a box character that makes the item a checkbox.
     */
    readonly label?: string;
  };
}

export interface WordTable {
  readonly type: "wordTable";
  readonly rows: readonly WordTableRow[];
}

export interface WordTableRow {
  readonly type: "wordTableRow";
  readonly cells: readonly WordTableCell[];
  /**
   * A single row with this set gives the whole table headers.
   */
  readonly isHeaderRow?: boolean;
}

export interface WordTableCell {
  readonly type: "wordTableCell";
  readonly paragraphs: readonly WordParagraph[];
  /**
   * Used only when paragraphs is empty.
   */
  readonly text: string;
  readonly colSpan?: number;
}

/** A footnote, an endnote or a comment. */
export interface WordNote {
  readonly type: "wordNote";
  readonly label: string;
  /**
   * Put in bold before the first paragraph, followed by a colon.
   */
  readonly author?: string;
  readonly paragraphs: readonly WordParagraph[];
}

/** What is not said is not so. */
export interface WordFormatting {
  readonly bold?: boolean;
  readonly italic?: boolean;
  readonly underline?: boolean;
  readonly strikethrough?: boolean;
  /**
   * "none" has the same effect as leaving it out.
   */
  readonly highlight?: string;
  readonly verticalAlign?: "superscript" | "subscript";
  readonly url?: string;
}

export interface WordMedia {
  readonly assetUri: string;
  readonly filename: string;
  /**
   * A type that starts with "image/" makes a picture, any other a file.
   */
  readonly mimeType: string;
  readonly sha256?: string;
  readonly resourceUri?: string;
  readonly relationshipId?: string;
  readonly partPath?: string;
  readonly dimensions?: { readonly width: number; readonly height: number };
}

export type WordFragmentRun =
  | {
      readonly type: "text";
      readonly text: string;
      readonly formatting?: WordFormatting;
      /**
       * Goes before the url in formatting.
       */
      readonly url?: string;
    }
  | { readonly type: "media"; readonly media: WordMedia; readonly formatting?: WordFormatting }
  | { readonly type: "note"; readonly note: { readonly label: string; readonly uid: string } };

import type { WordDiagnostic } from "../package/word-package.ts";

/** How a run of text looks. What a document doesn't say is false, empty or 0. */
export interface WordRunFormatting {
  readonly bold: boolean;
  readonly italic: boolean;
  readonly underline: boolean;
  readonly strikethrough: boolean;
  readonly highlight: string;
  readonly fontColor: string;
  /** In points. */
  readonly fontSize: number;
  readonly fontFamily: string;
  readonly url: string;
  readonly verticalAlign?: "superscript" | "subscript";
}

export interface WordMediaReference {
  readonly relationshipId: string;
  readonly partPath: string;
  readonly assetUri: string;
  readonly filename: string;
  readonly mimeType: string;
  readonly sha256: string;
}

export interface WordTextRun {
  readonly type: "text";
  readonly text: string;
  readonly formatting: WordRunFormatting;
  readonly url?: string;
  readonly trackedChange?: "inserted" | "deleted";
}

export interface WordMediaRun {
  readonly type: "media";
  readonly text: "";
  readonly formatting: WordRunFormatting;
  readonly media: WordMediaReference;
}

/** Where a footnote, an endnote or a comment belongs. */
export interface WordNoteRun {
  readonly type: "note";
  readonly text: "";
  readonly formatting: WordRunFormatting;
  readonly note: { readonly path: string; readonly label: string };
}

export type WordRun = WordTextRun | WordMediaRun | WordNoteRun;

export interface WordListInfo {
  readonly listId: number;
  readonly level: number;
  readonly markerType: "bullet" | "number" | "unknown";
  readonly start?: number;
  readonly format?: string;
  /** Its number within its list and level. */
  readonly order?: number;
  /** The number as Word shows it, such as "2.1" or "(b)". */
  readonly label?: string;
}

export interface WordParagraphNode {
  readonly type: "wordParagraph";
  readonly id: string;
  readonly path: string;
  readonly index: number;
  readonly text: string;
  readonly runs: readonly WordRun[];
  readonly styleId?: string;
  readonly styleName?: string;
  readonly headingLevel?: number;
  readonly list?: WordListInfo;
  readonly alignment?: string;
  /** The names by which links in the document lead to it. */
  readonly bookmarks?: readonly string[];
  /** It comes from a web page in the document, and its text says how it looks. */
  readonly isMarkdown?: boolean;
  readonly isEmpty: boolean;
  readonly diagnostics: readonly WordDiagnostic[];
}

export interface WordTableCellNode {
  readonly type: "wordTableCell";
  readonly id: string;
  readonly path: string;
  readonly rowIndex: number;
  readonly cellIndex: number;
  readonly paragraphs: readonly WordParagraphNode[];
  readonly text: string;
  readonly colSpan?: number;
  readonly rowSpan?: number;
}

export interface WordTableRowNode {
  readonly type: "wordTableRow";
  readonly id: string;
  readonly path: string;
  readonly rowIndex: number;
  readonly cells: readonly WordTableCellNode[];
  readonly isHeaderRow: boolean;
}

export interface WordTableNode {
  readonly type: "wordTable";
  readonly id: string;
  readonly path: string;
  readonly index: number;
  readonly rows: readonly WordTableRowNode[];
  readonly text: string;
  readonly diagnostics: readonly WordDiagnostic[];
}

/** An element of the body that holds nothing to read. */
export interface WordUnsupportedNode {
  readonly type: "wordUnsupported";
  readonly id: string;
  readonly path: string;
  readonly name: string;
  readonly diagnostics: readonly WordDiagnostic[];
}

export type WordBodyNode = WordParagraphNode | WordTableNode | WordUnsupportedNode;

/** A footnote, an endnote or a comment. */
export interface WordNoteNode {
  readonly type: "wordNote";
  readonly id: string;
  readonly path: string;
  readonly kind: WordNoteKind;
  /** What stands for it in the text. */
  readonly label: string;
  /** Of a comment. */
  readonly author?: string;
  readonly paragraphs: readonly WordParagraphNode[];
  readonly text: string;
}

export type WordNoteKind = "footnote" | "endnote" | "comment";

export interface WordMetadata {
  readonly title?: string;
  readonly author?: string;
  readonly created?: Date;
  readonly modified?: Date;
  readonly wordCount?: number;
}

export interface WordStyle {
  readonly styleId: string;
  readonly name?: string;
  readonly type?: string;
  readonly headingLevel?: number;
}

export interface WordPackageSummary {
  readonly partCount: number;
  readonly mediaCount: number;
  readonly hasStyles: boolean;
  readonly hasNumbering: boolean;
  readonly hasComments: boolean;
  readonly hasFootnotes: boolean;
  readonly hasEndnotes: boolean;
  readonly headerCount: number;
  readonly footerCount: number;
}

/** What a document says, as a small tree. */
export interface WordDocumentAst {
  readonly type: "wordDocument";
  readonly version: 1;
  readonly filePath: string;
  readonly metadata: WordMetadata;
  readonly styles: ReadonlyMap<string, WordStyle>;
  readonly body: readonly WordBodyNode[];
  /** In the order in which the text refers to them. */
  readonly notes: readonly WordNoteNode[];
  /** A piece of the text has another format. */
  readonly hasUnknownPart: boolean;
  readonly diagnostics: readonly WordDiagnostic[];
  readonly packageSummary: WordPackageSummary;
}

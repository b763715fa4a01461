/** The types of a package's parts, by their endings and by their names. */
export interface ContentTypes {
  readonly defaults: ReadonlyMap<string, string>;
  readonly overrides: ReadonlyMap<string, string>;
}

export interface WordRelationship {
  readonly id: string;
  readonly type: string;
  /** As it is written. */
  readonly target: string;
  readonly targetMode?: string;
  /** The part that refers to the target. */
  readonly sourcePart: string;
  /** The path of the part, or the address of what lies outside. */
  readonly normalizedTarget: string;
  readonly isExternal: boolean;
  readonly contentType?: string;
}

/** What was noticed in a document. Vaults keep it. */
export interface WordDiagnostic {
  readonly severity: "warning" | "info";
  readonly code: string;
  readonly message: string;
  readonly details?: { readonly partPath?: string; readonly relationshipId?: string };
}

export interface WordPackagePart {
  readonly path: string;
  readonly kind: string;
  readonly contentType?: string;
  readonly sizeBytes: number;
  readonly text?: string;
}

/** A picture or another file in a document. Its bytes stay where they are until they are written to a file. */
export interface WordMediaPart extends WordPackagePart {
  readonly kind: "media";
  readonly originalName: string;
  /** Without its dot. */
  readonly extension: string;
  readonly mimeType: string;
  readonly sha256: string;
  readonly assetUri: string;
}

/** The parts of a document that refer to others, such as pictures. */
export type ReferringPart = "document" | "footnotes" | "endnotes" | "comments";

/** What a Word file consists of. */
export interface WordPackage {
  readonly filePath: string;
  readonly entries: readonly string[];
  readonly parts: ReadonlyMap<string, WordPackagePart>;
  readonly contentTypes: ContentTypes;
  readonly relationships: Readonly<Record<"root" | ReferringPart, readonly WordRelationship[]>>;
  readonly documentXml: string;
  readonly documentRelsXml: string;
  readonly coreXml: string;
  readonly appXml: string;
  readonly stylesXml?: string;
  readonly numberingXml?: string;
  readonly settingsXml?: string;
  readonly commentsXml?: string;
  readonly footnotesXml?: string;
  readonly endnotesXml?: string;
  readonly headers: ReadonlyMap<string, string>;
  readonly footers: ReadonlyMap<string, string>;
  readonly media: readonly WordMediaPart[];
  /** Parts that stand for a piece of the text, with its paragraphs as Markdown if they can be read. */
  readonly pieces: ReadonlyMap<string, readonly string[] | undefined>;
  readonly diagnostics: WordDiagnostic[];
}

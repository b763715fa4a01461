import type { CLEAR_TEXT_BOOKMARK_FILES } from "../../orchestration/discovery/bookmark-files.ts";

export type BookmarkFileName = (typeof CLEAR_TEXT_BOOKMARK_FILES)[number];

export type UidStrategy =
  "valid-guid" | "missing-guid-fallback" | "invalid-guid-fallback" | "duplicate-guid-fallback";

export interface ChromiumDiagnostic {
  readonly code: string;
  readonly message: string;
  readonly sourceFile: BookmarkFileName;
  readonly rootName?: string;
  /** Titles joined with "/". */
  readonly nodePath?: string;
  readonly details?: Readonly<Record<string, unknown>>;
}

export interface ChromiumFileEvidence {
  readonly sourceFile: BookmarkFileName;
  readonly version?: number;
  readonly checksum?: string;
  readonly checksum_sha256?: string;
}

/** What the file says of a root, folder or bookmark, unconverted. */
export interface ChromiumRawEvidence {
  readonly type: string | null;
  readonly id: string | null;
  readonly guid: string | null;
  readonly name: string | null;
  readonly url: string | null;
  readonly date_added: string | number | null;
  readonly date_modified: string | number | null;
  readonly date_last_used: string | number | null;
  readonly meta_info: Readonly<Record<string, unknown>>;
}

interface AnyNode {
  readonly sourceFile: BookmarkFileName;
  /** The key of its root. */
  readonly rootName: string;
  readonly id: string | null;
  readonly guid: string | null;
  readonly title: string;
  /** Among all entries of its list, also those that can't be read. */
  readonly position: number;
  readonly dateAdded: Date | undefined;
  readonly dateModified: Date | undefined;
  readonly raw: ChromiumRawEvidence;
  /** This and the next two hang on the other files of the import. */
  sourceUid: string;
  uidStrategy: UidStrategy;
  diagnostics: readonly ChromiumDiagnostic[];
}

export interface ChromiumRootNode extends AnyNode {
  readonly children: readonly ChromiumBookmarkNode[];
}

interface AnyBookmarkNode extends AnyNode {
  /** 1 for a child of a root. */
  readonly depth: number;
  /** The titles from the root's down to the parent's. */
  readonly folderPath: readonly string[];
  readonly parentPath: readonly string[];
  /** How many siblings before it have the same type, title and address. */
  readonly siblingOccurrence: number;
  readonly dateLastUsed: Date | undefined;
}

export interface ChromiumFolder extends AnyBookmarkNode {
  readonly kind: "folder";
  readonly type: "folder";
  readonly children: readonly ChromiumBookmarkNode[];
}

export interface ChromiumBookmark extends AnyBookmarkNode {
  readonly kind: "bookmark";
  readonly type: "url";
  readonly url: string;
}

export type ChromiumBookmarkNode = ChromiumFolder | ChromiumBookmark;

export interface ChromiumParsedFile {
  readonly sourceFile: BookmarkFileName;
  readonly evidence: ChromiumFileEvidence;
  readonly roots: readonly ChromiumRootNode[];
  readonly diagnostics: readonly ChromiumDiagnostic[];
}

interface PlacedNode {
  readonly node: ChromiumBookmarkNode;
  readonly parent: ChromiumRootNode | ChromiumFolder;
}

/** All that lies below a root in the order in which the browser shows it, however deep. */
export function* walkBelow(root: ChromiumRootNode): Generator<PlacedNode> {
  const place = (parent: PlacedNode["parent"]) => parent.children.map((node) => ({ node, parent })).reverse();
  const waiting: PlacedNode[] = place(root);
  for (let next = waiting.pop(); next; next = waiting.pop()) {
    yield next;
    if (next.node.kind === "folder") for (const each of place(next.node)) waiting.push(each);
  }
}

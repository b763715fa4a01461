/** A file or folder that is gone: only its place is known. */
export interface MinimalFileSystemItem {
  /** `vault://<vaultId>`, `app://` or `system://` */
  readonly uriRoot: string;
  readonly pathSegments: readonly string[];
  /** The last segment; empty for the root itself. */
  readonly name: string;
  /** With its leading dot, or empty. */
  readonly extension: string;
  /** The root and the segments in one text. */
  readonly path: string;
}

/** A file or folder. All times are in milliseconds since 1970. */
export interface FileSystemItem extends MinimalFileSystemItem {
  /** "symlink" stands for anything that is neither a regular file nor a folder. */
  readonly type: "file" | "directory" | "symlink";
  readonly size: number;
  readonly mimeType?: string;
  readonly createdAt: number;
  readonly modifiedAt: number;
  readonly accessedAt: number;
  readonly birthTime: number;
  readonly mode: number;
  readonly childCount?: number;
  readonly hasChildren?: boolean;
}

/** Items of one root, which is left out of each. */
export interface FileSystemResult {
  readonly uriRoot: string;
  readonly items: readonly Omit<FileSystemItem, "uriRoot" | "path">[];
  readonly totalCount: number;
  readonly totalSize: number;
  readonly hasMore: boolean;
  readonly nextCursor?: string;
}

export interface FileSystemTreeNode {
  readonly item: FileSystemItem;
  readonly children: readonly FileSystemTreeNode[];
}

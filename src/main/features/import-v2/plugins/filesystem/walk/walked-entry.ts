export type WalkedKind = "file" | "folder" | "symlink" | "unreadable";

/** Of the entry itself, never of what a link leads to. Null is what could not be examined. */
export interface WalkedStat {
  readonly size: number | null;
  /** ISO 8601, like `ctime`. */
  readonly mtime: string | null;
  /** When it was created. */
  readonly ctime: string | null;
  /** SHA-256 of the content, in hexadecimal digits. */
  readonly hash?: string;
  /** The `mtime` of the file where its block keeps an earlier one. */
  readonly fileTime?: string;
  /** A folder that its system shows as one file. */
  readonly isPackageBundle?: true;
}

/** One file, folder or link of a tree. */
export interface WalkedEntry {
  readonly kind: WalkedKind;
  readonly absolutePath: string;
  /** From the root, with "/" between the names; empty for the root itself. */
  readonly relativePath: string;
  readonly depth: number;
  readonly stat: WalkedStat;
  /** Of files, in lower case and without its dot; empty when the name has none. */
  readonly extension?: string;
  /** Of a file that may only be there once something reads it: whether that was spared, since the file is as before. */
  readonly onDemand?: "read" | "spared";
  /** The first bytes of a file that another importer may be able to read. */
  readonly headBytes?: Uint8Array;
  /** Where a link leads. */
  readonly targetPath?: string;
}

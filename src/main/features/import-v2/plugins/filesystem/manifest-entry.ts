import type { SourceArchiveEntry } from "../../framework/source-archive.ts";
import { extensionOf, nameOf } from "./walk/name-of.ts";
import type { WalkedEntry } from "./walk/walked-entry.ts";

/** What an import keeps of a file in place of a copy. */
export interface ManifestEntry extends SourceArchiveEntry {
  readonly relativePath: string;
  readonly kind: "directory" | "symlink" | "file";
  readonly mtime: string | null;
  readonly ctime: string | null;
  readonly extension?: string;
  readonly target?: string;
  readonly hash?: string;
}

export function toManifestEntry(entry: WalkedEntry): ManifestEntry {
  const { kind, relativePath, stat, targetPath } = entry;
  const { size, mtime, ctime, hash } = stat;
  const common = { relativePath, mtime, ctime };
  switch (kind) {
    case "folder":
      return { ...common, kind: "directory" };
    case "symlink":
      return { ...common, kind, ...(targetPath !== undefined && { target: targetPath }) };
    case "file":
    case "unreadable": {
      const extension = extensionOf(nameOf(entry));
      return {
        ...common,
        kind: "file",
        ...(size !== null && { sizeBytes: size }),
        ...(extension && { extension }),
        ...(hash && { hash }),
      };
    }
    default:
      throw new Error(`appendManifestEntry: unknown WalkedKind: ${kind satisfies never}`);
  }
}

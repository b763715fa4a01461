import { promises } from "node:fs";
import { join, sep } from "node:path";
import { getExtension } from "../../../../filesystem/paths/mime-types.ts";
import type { CancellationToken } from "../../framework/cancellation-token.ts";
import { fileInICloud } from "../../shared/file-in-icloud.ts";

export interface ExportFile {
  readonly path: string;
  readonly name: string;
  /** From the listed folder down. */
  readonly relativePath: string;
  /** Empty for the listed folder itself. */
  readonly relativeDirectory: string;
  /** In lower case and with its dot. */
  readonly extension: string;
  readonly sizeBytes: number;
}

/** A file that can't be examined, or a folder with all that lies in it. */
export interface UnreadableEntry {
  readonly name: string;
  readonly relativePath: string;
  readonly isFolder: boolean;
}

interface FolderEntry {
  readonly name: string;
  isDirectory(): boolean;
  isFile(): boolean;
  isSymbolicLink(): boolean;
}

export interface ListingFileSystem {
  readdir(path: string, options: { readonly withFileTypes: true }): Promise<readonly FolderEntry[]>;
  stat(path: string): Promise<{ readonly size: number; isFile(): boolean }>;
}

export interface ListingOptions {
  readonly fs?: ListingFileSystem;
  /** Links to folders never count: they may lead in circles, and the copy of the source leaves them out. */
  readonly withLinkedFiles?: boolean;
  readonly cancellationToken?: Pick<CancellationToken, "throwIfCancelled">;
}

export interface ExportListing {
  readonly files: readonly ExportFile[];
  readonly unreadable: readonly UnreadableEntry[];
}

const IGNORED_FILE_NAMES: ReadonlySet<string> = new Set(["thumbs.db", "desktop.ini"]);

/** What systems and programs leave beside the files of a person. */
const isIgnored = (name: string): boolean =>
  name.startsWith(".") || name.startsWith("~$") || IGNORED_FILE_NAMES.has(name.toLowerCase());

/** All files below a folder. What can't be examined there hides nothing else. */
export async function listExportFiles(root: string, options: ListingOptions = {}): Promise<ExportListing> {
  const { fs = promises, withLinkedFiles = false, cancellationToken } = options;
  const files: ExportFile[] = [];
  const unreadable: UnreadableEntry[] = [];

  const listFolder = async (relativeDirectory: string): Promise<void> => {
    cancellationToken?.throwIfCancelled();
    const entries = await fs.readdir(join(root, relativeDirectory), { withFileTypes: true });
    const names = new Set(entries.map(({ name }) => name));
    for (const { name } of entries) {
      const nameInICloud = fileInICloud(name);
      if (nameInICloud === undefined || names.has(nameInICloud)) continue;
      const relativePath = join(relativeDirectory, nameInICloud);
      unreadable.push({ name: nameInICloud, relativePath, isFolder: false });
    }
    for (const entry of entries.filter(({ name }) => !isIgnored(name))) {
      const { name } = entry;
      const relativePath = join(relativeDirectory, name);
      const isFolder = entry.isDirectory();
      try {
        if (isFolder) await listFolder(relativePath);
        else if (entry.isFile() || (withLinkedFiles && entry.isSymbolicLink())) {
          const path = join(root, relativePath);
          const stats = await fs.stat(path);
          const file = { path, name, relativePath, relativeDirectory, sizeBytes: stats.size };
          if (stats.isFile()) files.push({ ...file, extension: getExtension(name).toLowerCase() });
        }
      } catch {
        cancellationToken?.throwIfCancelled();
        unreadable.push({ name, relativePath, isFolder });
      }
    }
  };

  await listFolder("");
  const { compare } = new Intl.Collator();
  files.sort((one, other) => compare(one.relativePath, other.relativePath));
  return { files, unreadable };
}

/** The same on every system: names of blocks are made of it. */
export const toPortablePath = (relativePath: string): string => relativePath.replaceAll(sep, "/");

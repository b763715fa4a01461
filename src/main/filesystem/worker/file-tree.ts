/*
 * Describes scanned files and arranges their flat list as a tree of folders. Folders are created
 * on demand from the relative paths of the files, parents before children.
 */
import { basename, dirname, join } from "node:path";

export interface FileTreeEntry {
  readonly absolutePath: string;
  readonly relativePath: string;
  readonly name: string;
  /** Without the leading dot. */
  readonly extension: string;
  readonly size: number;
  /** In milliseconds since 1970. */
  readonly mtime: number;
}

export interface FileTreeFolder {
  readonly name: string;
  readonly path: string;
  readonly files: FileTreeEntry[];
  readonly subdirectories: FileTreeFolder[];
}

export interface FileTree {
  readonly rootPath: string;
  readonly files: readonly FileTreeEntry[];
  readonly totalFiles: number;
  readonly totalSize: number;
  readonly structure: FileTreeFolder;
}

/** The files in their folders. A folder without files, its subfolders included, is not among them. */
export function buildDirectoryStructure(rootPath: string, files: readonly FileTreeEntry[]): FileTreeFolder {
  const root = emptyFolder(basename(rootPath), rootPath);
  // Keyed by the path relative to the root, which itself has the key "". This entry ends the
  // recursion in folderAt, so it must exist before the first file is placed.
  const folders = new Map([["", root]]);
  for (const file of files) {
    const folder = dirname(file.relativePath);
    // dirname gives "." for a file directly in the root.
    folderAt(folder === "." ? "" : folder, root, folders).files.push(file);
  }
  return root;
}

function folderAt(path: string, root: FileTreeFolder, folders: Map<string, FileTreeFolder>): FileTreeFolder {
  const known = folders.get(path);
  if (known) return known;
  const parent = dirname(path);
  const folder = emptyFolder(basename(path), join(root.path, path));
  // For "a/b" this first creates "a" under the root, then adds "b" to it. A later file in "a/b"
  // finds the folder in the map, so no folder is added twice.
  folderAt(parent === "." ? "" : parent, root, folders).subdirectories.push(folder);
  folders.set(path, folder);
  return folder;
}

function emptyFolder(name: string, path: string): FileTreeFolder {
  return { name, path, files: [], subdirectories: [] };
}

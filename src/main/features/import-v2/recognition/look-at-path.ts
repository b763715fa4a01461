/*
 * Turns a path into a tree of nodes, the same shape for folders on disk and for archives. A path
 * that leads into an archive has the whole archive listed first, and is then followed name by name
 * to its member. Archives list files by their full names, so the folders between are made up from
 * these.
 */
import { statSync } from "node:fs";
import { basename, join } from "node:path";
import { hasErrorCode } from "../../../libs/has-error-code.ts";
import { describePath } from "../../../libs/read-folder-tree.ts";
import { nameOfEntry } from "../archives/entry-name.ts";
import { findArchive } from "../archives/find-archive.ts";
import { listPackedFiles } from "../archives/list-packed-files.ts";
import { ZipArchive } from "../shared/zip-archive.ts";
import type { ExportNode } from "./export-node.ts";
import { readChosenFolder } from "./read-chosen-folder.ts";

/** What lies at a path, which may lead into an archive. Undefined when there is nothing. */
export async function lookAtPath(path: string): Promise<ExportNode | undefined> {
  const archive = findArchive(path);
  if (archive) {
    const tree = await readArchiveTree(archive.zipPath);
    // For "photos/a.jpg" this enters "photos", then "a.jpg". Once a name is missing, the result
    // stays undefined to the end.
    return archive.member.split("/").reduce(enter, tree);
  }
  try {
    const node = describePath(path, statSync(path));
    return node.isDirectory ? readChosenFolder(path) : node;
  } catch (error) {
    // Only these two mean that nothing is there. Others, such as a denied permission, reach the
    // caller.
    if (hasErrorCode(error, "ENOENT") || hasErrorCode(error, "ENOTDIR")) return undefined;
    throw error;
  }
}

const enter = (folder: ExportNode | undefined, name: string): ExportNode | undefined =>
  name === "" ? folder : folder?.children?.find((child) => child.name === name);

async function readArchiveTree(zipPath: string): Promise<ExportNode> {
  const file = describePath(zipPath, statSync(zipPath));
  const archive = await ZipArchive.open(zipPath);
  // The listing below runs after this, so it must not need the open file.
  archive.close();
  const root = { ...file, isDirectory: true, isArchive: true, children: [] };
  // The root stands under the empty path, where the recursion of openFolder ends.
  const folders = new Map<string, ExportNode>([["", root]]);
  // Makes a folder on first use, and its parents with it: "a/b/c.txt" adds "a/b", then "a", then
  // hangs that on the root. The map keeps a second file in "a/b" from adding the folder again.
  const openFolder = (path: string): ExportNode => {
    const known = folders.get(path);
    if (known) return known;
    const folder = { ...describe(path), size: 0, isDirectory: true, children: [] };
    folders.set(path, folder);
    openFolder(parentOf(path)).children!.push(folder);
    return folder;
  };
  const describe = (path: string) => ({
    ...file,
    name: basename(path),
    path: join(zipPath, path),
    isArchive: true,
  });
  for (const entry of listPackedFiles(archive)) {
    const name = nameOfEntry(entry);
    const { sizeBytes: size, raw } = entry;
    const node = { ...describe(name), size, updatedAt: raw.getLastModDate(), isDirectory: false };
    openFolder(parentOf(name)).children!.push(node);
  }
  return root;
}

/**
 * Without the lower limit of 0, a name with no slash would lose its last letter, "a.txt" giving
 * "a.tx" instead of the root.
 */
const parentOf = (name: string): string => name.slice(0, Math.max(0, name.lastIndexOf("/")));

import { type Dirent, readdirSync, realpathSync, statSync } from "node:fs";
import { join } from "node:path";
import { describePath } from "../../../libs/read-folder-tree.ts";
import { isPackageBundleName } from "../plugins/filesystem/walk/is-package-bundle.ts";
import { type ExportNode, isUnseen } from "./export-node.ts";

interface OpenFolder {
  readonly node: ExportNode & { readonly children: ExportNode[] };
  /** Tells one folder from another, whichever links lead to it. */
  readonly realPath: string;
}

export interface LookLimits {
  readonly mostEntries: number;
  readonly mostMs: number;
}

/** Somebody may have chosen a whole disk, or a folder on a slow one. */
const LIMITS: LookLimits = { mostEntries: 200_000, mostMs: 3_000 };

/**
 * Describes a folder with everything below it, synchronously: for threads of their own. What people see comes first. Then come
 * hidden folders and those behind links, each once, so that links in circles end. What can't be read is left out.
 */
export function readChosenFolder(path: string, { mostEntries, mostMs }: LookLimits = LIMITS): ExportNode {
  const end = performance.now() + mostMs;
  const root = openFolder(path, realpathSync(path));
  const folders = [root];
  const laterFolders: OpenFolder[] = [];
  const entered = new Set<string>();
  let entryCount = 0;
  for (const turn of [folders, laterFolders]) {
    for (const folder of turn) {
      if (entered.has(folder.realPath)) continue;
      entered.add(folder.realPath);
      for (const entry of listEntries(folder.node.path)) {
        entryCount += 1;
        if (entryCount > mostEntries || performance.now() > end) {
          return turn === folders ? { ...root.node, isPart: true } : root.node;
        }
        const opened = readEntry(folder, entry);
        if (opened) (entry.isSymbolicLink() || isUnseen(entry.name) ? laterFolders : turn).push(opened);
      }
    }
  }
  return root.node;
}

/** Gives the folder that is to be entered, if it is one. */
function readEntry(parent: OpenFolder, entry: Dirent): OpenFolder | undefined {
  const path = join(parent.node.path, entry.name);
  const isLink = entry.isSymbolicLink();
  try {
    const node = describePath(path, statSync(path));
    const isBundle = isPackageBundleName(entry.name);
    if (!node.isDirectory || isBundle) {
      parent.node.children.push(isBundle && node.isDirectory ? { ...node, isClosed: true } : node);
      return undefined;
    }
    const folder = openFolder(path, isLink ? realpathSync(path) : join(parent.realPath, entry.name), isLink);
    parent.node.children.push(folder.node);
    return folder;
  } catch {
    return undefined;
  }
}

function openFolder(path: string, realPath: string, isClosed = false): OpenFolder {
  const node = { ...describePath(path, statSync(path)), children: [], ...(isClosed && { isClosed }) };
  return { node, realPath };
}

function listEntries(path: string): readonly Dirent[] {
  try {
    return readdirSync(path, { withFileTypes: true });
  } catch {
    return [];
  }
}

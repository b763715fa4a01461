import type { PathNode } from "../../../../../shared/channels/filesystem.ts";

/** A file, a folder, or an archive, which counts as the folder that it holds. */
export interface ExportNode extends PathNode {
  readonly isArchive?: boolean;
  readonly children?: ExportNode[];
}

/** Everything below a folder, in the order of its depth; a file itself. */
export function listBelow(chosen: ExportNode) {
  const folders: ExportNode[] = [];
  const files: ExportNode[] = chosen.isDirectory ? [] : [chosen];
  const waiting = [chosen];
  for (const { children = [] } of waiting) {
    for (const child of children) {
      (child.isDirectory ? folders : files).push(child);
      if (child.isDirectory) waiting.push(child);
    }
  }
  return { folders, files };
}

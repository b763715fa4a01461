import type { PathNode } from "../../../../../shared/channels/filesystem.ts";
import { BUILTIN_NOISE_PATTERNS } from "../plugins/filesystem/walk/evaluate-exclude.ts";

/** A file, a folder, or an archive, which counts as the folder that it holds. */
export interface ExportNode extends PathNode {
  readonly isArchive?: boolean;
  /** There was too much in it to look at everything. */
  readonly isPart?: boolean;
  /** Importers take the folder for one file: it is a link, or what macOS shows as one. */
  readonly isClosed?: boolean;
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

/** Whether nobody would miss it: hidden files, and what systems and programs leave among people's own. */
export const isUnseen = (name: string): boolean =>
  name.startsWith(".") ||
  name.startsWith("~$") ||
  NOISE.has(name) ||
  NOISY_ENDINGS.some((ending) => name.endsWith(ending));

const NOISE: ReadonlySet<string> = new Set(BUILTIN_NOISE_PATTERNS);
const NOISY_ENDINGS = BUILTIN_NOISE_PATTERNS.filter((pattern) => pattern.startsWith("*")).map((pattern) =>
  pattern.slice(1),
);

/** All files that a person knows to lie there, those on top first; a file itself. Each of them needs its place. */
export function listFiles(chosen: ExportNode): readonly ExportNode[] {
  if (!chosen.isDirectory) return [chosen];
  const files: ExportNode[] = [];
  const waiting = [chosen];
  for (const { children = [] } of waiting) {
    for (const child of children.filter(({ name }) => !isUnseen(name))) {
      (child.isDirectory && !child.isClosed ? waiting : files).push(child);
    }
  }
  return files;
}

import type { PathNode } from "../../../../shared/channels/filesystem.ts";
import type { ImportGuide } from "./import-guides.ts";
import type { Importer } from "./importers.ts";

/** What a chosen file or folder looks like to an importer. The import itself looks closer. */
export interface Recognition {
  /** Whether more speaks for it than the kind of its files. */
  readonly isCertain: boolean;
  /** Why it is probably not the right one. */
  readonly doubt?: string;
  /** The folder inside that is probably meant. */
  readonly better?: Pick<PathNode, "name" | "path">;
  readonly fileCount: number;
  readonly totalBytes: number;
}

type Wanted = Pick<Importer, "name" | "supportedTypes" | "supportsDirectory">;

export function recogniseExport(chosen: PathNode, importer: Wanted, guide: ImportGuide): Recognition {
  const { folders, files } = listBelow(chosen);
  const totalBytes = files.reduce((sum, { size }) => sum + size, 0);
  const { mainFile } = guide;
  const size = { fileCount: files.length, totalBytes, isCertain: false };
  const isSupported = ({ name }: PathNode) => importer.supportedTypes.some((type) => endsWith(name, type));
  const isPacked = ({ name }: PathNode) => endsWith(name, "zip") && !importer.supportedTypes.includes("zip");

  if (!chosen.isDirectory) {
    if (isSupported(chosen)) return { ...size, isCertain: mainFile?.pattern.test(chosen.name) ?? false };
    const types = importer.supportedTypes.map((type) => `.${type}`).join(", ");
    const advice = importer.supportsDirectory
      ? `the unpacked folder, or a file that ends in ${types}`
      : types;
    const doubt = isPacked(chosen)
      ? "It is still packed. Unpack it, and choose the folder that you get."
      : `Exports of ${importer.name} are ${advice}.`;
    return { ...size, doubt };
  }
  const isKnownBy = mainFile ? ({ name }: PathNode) => mainFile.pattern.test(name) : isSupported;
  if (chosen.children?.some((child) => !child.isDirectory && isKnownBy(child))) {
    return { ...size, isCertain: mainFile !== undefined };
  }
  const better = folders.find(({ children }) =>
    children?.some((child) => !child.isDirectory && isKnownBy(child)),
  );
  // Without a main file, whatever lies deeper belongs to the import too.
  if (better && !mainFile) return size;
  if (better) {
    const { name, path } = better;
    return { ...size, better: { name, path }, doubt: `The export is in the folder “${name}” inside it.` };
  }
  if (chosen.children?.some(isPacked)) {
    return {
      ...size,
      doubt: "The export in it is still packed. Unpack it, and choose the folder that you get.",
    };
  }
  const missing = mainFile?.name ?? importer.supportedTypes.map((type) => `.${type}`).join(" or ");
  return {
    ...size,
    doubt: `There is no ${missing} in it, so it is probably not an export of ${importer.name}.`,
  };
}

/** Everything below a folder, in the order of its depth; a file itself. */
function listBelow(chosen: PathNode) {
  const folders: PathNode[] = [];
  const files: PathNode[] = chosen.isDirectory ? [] : [chosen];
  const waiting = [chosen];
  for (const { children = [] } of waiting) {
    for (const child of children) {
      (child.isDirectory ? folders : files).push(child);
      if (child.isDirectory) waiting.push(child);
    }
  }
  return { folders, files };
}

const endsWith = (name: string, type: string) =>
  name.toLowerCase().endsWith(`.${type.replace(/^\./, "").toLowerCase()}`);

/** A path as people paste it: with quotes around it, or as an address. */
export function cleanPath(text: string): string {
  const path = text.trim().replace(/^(["'])(.*)\1$/, "$2");
  if (!path.startsWith("file://")) return path;
  try {
    return decodeURIComponent(path.slice("file://".length)).replace(/^\/(?=[a-z]:)/i, "");
  } catch {
    return path;
  }
}

export const isWholePath = (path: string): boolean => /^(\/|\\\\|[a-z]:[/\\])/i.test(path);

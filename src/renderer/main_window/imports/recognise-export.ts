import type { PathNode } from "../../../../shared/channels/filesystem.ts";
import type { ImportGuide } from "../../../../shared/datasources/import-guide.ts";
import type { Importer } from "./importers.ts";

/** More than that is not looked at: somebody may have chosen a whole disk. */
export const MOST_ENTRIES = 10_000;
const MOST_EXPORTS = 6;

export interface FoundExport extends Omit<PathNode, "children"> {
  /** Whether more speaks for it than the kind of its files. */
  readonly isCertain: boolean;
  /** Unknown when there is too much to look at. */
  readonly contents?: ExportContents;
}

export interface ExportContents {
  readonly fileCount: number;
  readonly totalBytes: number;
  readonly pictureCount: number;
  readonly recordingCount: number;
  readonly documentCount: number;
}

/** What a chosen file or folder looks like to an importer. The import itself looks closer. */
export interface Recognition {
  /** What was chosen, or else the exports inside it, latest first. */
  readonly exports: readonly FoundExport[];
  /** Why there is none. */
  readonly obstacle?: string;
}

type Wanted = Pick<Importer, "name" | "supportedTypes" | "supportsDirectory">;

export function recogniseExport(chosen: PathNode, importer: Wanted, guide: ImportGuide): Recognition {
  const places = findExports(chosen, importer, guide);
  if (places.length === 0) {
    const explain = chosen.isDirectory ? explainFolder : explainFile;
    return { exports: [], obstacle: explain(chosen, importer, guide.mainFile?.name) };
  }
  const { folders, files } = listBelow(chosen);
  const isWhole = folders.length + files.length < MOST_ENTRIES;
  const exports = places.map((place): FoundExport => {
    const { children: _, ...itself } = place;
    const candidates = place.isDirectory ? (place.children ?? []) : [place];
    const main = candidates.find(({ name }) => guide.mainFile?.pattern.test(name));
    return {
      ...itself,
      updatedAt: (main ?? place).updatedAt,
      isCertain: main !== undefined,
      ...(isWhole && { contents: sumUp(listBelow(place).files) }),
    };
  });
  const latestFirst = exports.toSorted((one, other) => Number(other.updatedAt) - Number(one.updatedAt));
  return { exports: latestFirst.slice(0, MOST_EXPORTS) };
}

function findExports(
  chosen: PathNode,
  { supportedTypes, supportsDirectory }: Wanted,
  { mainFile }: ImportGuide,
): readonly PathNode[] {
  const { folders, files } = listBelow(chosen);
  const isSupported = ({ name }: PathNode) =>
    supportedTypes.length === 0 || supportedTypes.some((type) => endsWith(name, type));
  const holdsMain = ({ children = [] }: PathNode) =>
    children.some(({ name, isDirectory }) => !isDirectory && mainFile?.pattern.test(name));
  if (supportsDirectory === false) return files.filter(isSupported);
  if (!chosen.isDirectory) return supportsDirectory === "both" && isSupported(chosen) ? [chosen] : [];
  // Without a main file, whatever lies deeper belongs to the export too.
  if (!mainFile) return files.some(isSupported) ? [chosen] : [];
  return holdsMain(chosen) ? [chosen] : folders.filter(holdsMain);
}

const listTypes = ({ supportedTypes }: Wanted): string =>
  supportedTypes.map((type) => `.${type}`).join(" or ");

function explainFile(chosen: PathNode, importer: Wanted): string {
  const { name, supportsDirectory } = importer;
  if (endsWith(chosen.name, "zip"))
    return "This is still packed. Unpack it, and choose the folder that you get.";
  if (supportsDirectory === true)
    return `An export of ${name} is a folder. Choose the one that this file is in.`;
  const folder = supportsDirectory ? "a folder, or " : "";
  return `An export of ${name} is ${folder}a file that ends in ${listTypes(importer)}.`;
}

function explainFolder({ children = [] }: PathNode, importer: Wanted, mainName?: string): string {
  if (children.length === 0) return "This folder is empty, or Kestrune may not read it.";
  if (children.some(({ name }) => endsWith(name, "zip"))) {
    return "The export in this folder is still packed. Unpack it, and choose the folder that you get.";
  }
  const missing = mainName ?? `file that ends in ${listTypes(importer)}`;
  return `There is no export of ${importer.name} in this folder: it has no ${missing}.`;
}

const PICTURE = /\.(png|jpe?g|webp|gif|heic|avif|bmp|tiff?|svg)$/i;
const RECORDING = /\.(wav|mp3|m4a|ogg|opus|flac|aac|mp4|mov|webm)$/i;
const DOCUMENT = /\.(pdf|docx?|xlsx?|pptx?|odt|rtf|txt|md|csv|epub)$/i;

function sumUp(files: readonly PathNode[]): ExportContents {
  const count = (pattern: RegExp) => files.filter(({ name }) => pattern.test(name)).length;
  return {
    fileCount: files.length,
    totalBytes: files.reduce((sum, { size }) => sum + size, 0),
    pictureCount: count(PICTURE),
    recordingCount: count(RECORDING),
    documentCount: count(DOCUMENT),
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

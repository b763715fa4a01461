import type { PathNode } from "../../../../shared/channels/filesystem.ts";
import type { ImportGuide } from "./import-guides.ts";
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
  /** What was chosen, or else the folders inside it that hold an export, latest first. */
  readonly exports: readonly FoundExport[];
  /** Why there is none. */
  readonly obstacle?: string;
}

type Wanted = Pick<Importer, "name" | "supportedTypes" | "supportsDirectory">;

export function recogniseExport(chosen: PathNode, importer: Wanted, { mainFile }: ImportGuide): Recognition {
  const { folders, files } = listBelow(chosen);
  const isWhole = folders.length + files.length < MOST_ENTRIES;
  const isSupported = ({ name }: PathNode) => importer.supportedTypes.some((type) => endsWith(name, type));
  const isMain = ({ name }: PathNode) => mainFile?.pattern.test(name) ?? false;
  const holdsMain = ({ children = [] }: PathNode) =>
    children.some((child) => !child.isDirectory && isMain(child));

  if (!chosen.isDirectory) {
    if (!isSupported(chosen)) return { exports: [], obstacle: explainFile(chosen, importer) };
    return { exports: [{ ...chosen, isCertain: isMain(chosen), contents: sumUp([chosen]) }] };
  }
  // Without a main file, whatever lies deeper belongs to the export too.
  const isExport = mainFile ? holdsMain(chosen) : files.some(isSupported);
  const places = isExport ? [chosen] : mainFile ? folders.filter(holdsMain) : [];
  if (places.length === 0) return { exports: [], obstacle: explainFolder(chosen, importer, mainFile?.name) };
  const exports = places.map((place): FoundExport => {
    const { children: _, ...folder } = place;
    const main = place.children?.find(isMain);
    return {
      ...folder,
      updatedAt: (main ?? place).updatedAt,
      isCertain: main !== undefined,
      ...(isWhole && { contents: sumUp(listBelow(place).files) }),
    };
  });
  const latestFirst = exports.toSorted((one, other) => Number(other.updatedAt) - Number(one.updatedAt));
  return { exports: latestFirst.slice(0, MOST_EXPORTS) };
}

function explainFile(chosen: PathNode, { name, supportedTypes, supportsDirectory }: Wanted): string {
  if (endsWith(chosen.name, "zip"))
    return "This is still packed. Unpack it, and choose the folder that you get.";
  const types = supportedTypes.map((type) => `.${type}`).join(" or ");
  const folder = supportsDirectory ? "a folder, or " : "";
  return `An export of ${name} is ${folder}a file that ends in ${types}.`;
}

function explainFolder({ children = [] }: PathNode, importer: Wanted, mainName?: string): string {
  if (children.length === 0) return "This folder is empty, or Kestrune may not read it.";
  if (children.some(({ name }) => endsWith(name, "zip"))) {
    return "The export in this folder is still packed. Unpack it, and choose the folder that you get.";
  }
  const missing =
    mainName ?? `file that ends in ${importer.supportedTypes.map((type) => `.${type}`).join(" or ")}`;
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

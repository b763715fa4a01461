import type { PathNode } from "../../../../shared/channels/filesystem.ts";
import type { Importer } from "./importers.ts";
import type { FolderContents } from "./look-into-folder.ts";

/** More than that is not looked at: somebody may have chosen a whole disk. */
export const MOST_ENTRIES = 10_000;
const MOST_EXPORTS = 6;

export interface FoundExport extends Omit<PathNode, "children"> {
  /** Whether more speaks for it than the kind of its files. */
  readonly isCertain: boolean;
  /** Whether no other service's export looks like it. */
  readonly isUnmistakable: boolean;
  /** Unknown when there is too much to look at. */
  readonly contents?: ExportContents;
  /** Of a folder that is imported whatever lies in it. */
  readonly folderContents?: FolderContents;
  /** Of several files that are imported together. The export's own path and name are those of the first. */
  readonly files?: readonly PathNode[];
  /** The folder that they all lie in, when it was chosen itself. */
  readonly folderName?: string;
  /** What was chosen with them and can't be imported. */
  readonly leftOut?: readonly string[];
}

export interface ExportContents {
  readonly fileCount: number;
  readonly totalBytes: number;
  readonly pictureCount: number;
  readonly recordingCount: number;
  readonly documentCount: number;
}

/** What chosen files or folders look like to an importer. The import itself looks closer. */
export interface Recognition {
  /** What was chosen, or else the exports inside it, latest first. */
  readonly exports: readonly FoundExport[];
  /** Why there is none. */
  readonly obstacle?: string;
}

type Wanted = Pick<
  Importer,
  "name" | "supportedTypes" | "supportsDirectory" | "supportsMultipleFiles" | "guide"
>;

export function recogniseExport(chosen: readonly PathNode[], importer: Wanted): Recognition {
  const together = joinFiles(chosen, importer);
  if (together) return { exports: [together] };
  const foundIn = chosen.map((each) =>
    findExports(each, importer).map((place) => describeExport(place, importer, isWhole(each))),
  );
  const exports = foundIn.flat();
  const [only, ...further] = exports;
  if (only && further.length === 0) {
    const leftOut = chosen.filter((_, index) => foundIn[index]!.length === 0).map(({ name }) => name);
    return { exports: [{ ...only, ...(leftOut.length > 0 && { leftOut }) }] };
  }
  if (only) return { exports: exports.toSorted(byAge).slice(0, MOST_EXPORTS) };
  const [first] = chosen;
  if (!first) return { exports };
  const explain = first.isDirectory ? explainFolder : explainFile;
  return { exports, obstacle: explain(first, importer, importer.guide.mainFile?.name) };
}

const byAge = (one: FoundExport, other: FoundExport) => Number(other.updatedAt) - Number(one.updatedAt);

/** Several files make one import where the importer takes them so, also all those of a folder if it takes none. */
function joinFiles(chosen: readonly PathNode[], importer: Wanted): FoundExport | undefined {
  const { supportsDirectory, supportsMultipleFiles } = importer;
  if (!supportsMultipleFiles || supportsDirectory === true || !chosen.every(isWhole)) return undefined;
  if (supportsDirectory && chosen.some(({ isDirectory }) => isDirectory)) return undefined;
  const files = chosen.flatMap((each) => listBelow(each).files).filter((file) => isSupported(file, importer));
  const [first, ...others] = files;
  if (!first || others.length === 0) return undefined;
  const leftOut = chosen.filter((each) => !each.isDirectory && !files.includes(each));
  const [folder, ...more] = chosen;
  return {
    ...first,
    updatedAt: new Date(Math.max(...files.map((file) => Number(file.updatedAt)))),
    ...{ isCertain: true, isUnmistakable: false },
    contents: sumUp(files),
    files,
    ...(folder!.isDirectory && more.length === 0 && { folderName: folder!.name }),
    ...(leftOut.length > 0 && { leftOut: leftOut.map(({ name }) => name) }),
  };
}

/** Whether a person made the folder, rather than a service that handed out an export. */
export const isOwnFolder = ({ isDirectory }: FoundExport, { guide }: Pick<Wanted, "guide">): boolean =>
  isDirectory && !guide.mainFile;

/** People name their folders after what they put there; an export has whatever name its service gave it. */
export function nameOfSource(
  found: FoundExport | undefined,
  importer: Pick<Wanted, "name" | "guide">,
): string {
  const name = found && isOwnFolder(found, importer) ? found.name : found?.folderName;
  return name || importer.name;
}

function describeExport(place: PathNode, { guide }: Wanted, isAllKnown: boolean): FoundExport {
  const { children, ...itself } = place;
  const candidates = place.isDirectory ? (children ?? []) : [place];
  const main = candidates.find((each) => isMain(each, guide, isAllKnown));
  return {
    ...itself,
    updatedAt: (main ?? place).updatedAt,
    isCertain: main !== undefined,
    isUnmistakable: candidates.some(({ name }) => guide.mainFile?.neighbours?.test(name)),
    ...(isAllKnown && { contents: sumUp(listBelow(place).files) }),
  };
}

function isWhole(chosen: PathNode): boolean {
  const { folders, files } = listBelow(chosen);
  return folders.length + files.length < MOST_ENTRIES;
}

function isMain(node: PathNode, { mainFile }: Wanted["guide"], isAllKnown: boolean): boolean {
  if (!mainFile?.pattern.test(node.name)) return false;
  const { folderOf } = mainFile;
  if (folderOf === undefined) return !node.isDirectory;
  // What makes the difference may lie deeper than anybody looked.
  return node.isDirectory && (!isAllKnown || listBelow(node).files.some(({ name }) => folderOf.test(name)));
}

const isSupported = ({ name }: PathNode, { supportedTypes }: Wanted): boolean =>
  supportedTypes.length === 0 || supportedTypes.some((type) => endsWith(name, type));

function findExports(chosen: PathNode, importer: Wanted): readonly PathNode[] {
  const { supportsDirectory, guide } = importer;
  const { mainFile } = guide;
  const { folders, files } = listBelow(chosen);
  const isOwn = (file: PathNode) => isSupported(file, importer);
  const exportsIn = (folder: PathNode): readonly PathNode[] => {
    const found = folder.children?.filter((each) => isMain(each, guide, isWhole(chosen))) ?? [];
    if (found.length > 1 && mainFile?.isWhole) return found;
    return found.length > 0 ? [folder] : [];
  };
  if (supportsDirectory === false) return files.filter(isOwn);
  if (!chosen.isDirectory) return supportsDirectory === "both" && isOwn(chosen) ? [chosen] : [];
  // Without a main file, whatever lies deeper belongs to the export too.
  if (!mainFile) return files.some(isOwn) ? [chosen] : [];
  const own = exportsIn(chosen);
  return own.length > 0 ? own : folders.flatMap(exportsIn);
}

const listTypes = ({ supportedTypes }: Wanted): string =>
  supportedTypes.map((type) => `.${type}`).join(" or ");

function explainFile(chosen: PathNode, importer: Wanted): string {
  const { name, supportsDirectory, guide } = importer;
  if (endsWith(chosen.name, "zip"))
    return "This is still packed. Unpack it, and choose the folder that you get.";
  if (supportsDirectory === true)
    return `An export of ${name} is a folder. Choose the one that this file is in.`;
  const folder = supportsDirectory ? "a folder, or " : "";
  if (!guide.mainFile) return `Choose ${folder}a file that ends in ${listTypes(importer)}.`;
  return `An export of ${name} is ${folder}a file that ends in ${listTypes(importer)}.`;
}

function explainFolder({ children = [] }: PathNode, importer: Wanted, mainName?: string): string {
  if (children.length === 0) return "This folder is empty, or Kestrune may not read it.";
  if (children.some(({ name }) => endsWith(name, "zip"))) {
    return "The export in this folder is still packed. Unpack it, and choose the folder that you get.";
  }
  if (!mainName) return `This folder has no file that ends in ${listTypes(importer)}.`;
  return `There is no export of ${importer.name} in this folder: it has no ${mainName}.`;
}

const PICTURE = /\.(png|jpe?g|webp|gif|heic|avif|bmp|tiff?|svg)$/i;
const RECORDING = /\.(wav|mp3|m4a|ogg|opus|flac|aac|mp4|mov|webm)$/i;
/** Some services hand out pictures and recordings under a name that tells neither, the latter in a folder of their own. */
const UNNAMED_PICTURE = /^file[-_].+\.dat$/i;
const UNNAMED_RECORDING = /[\\/]audio[\\/][^\\/]+\.dat$/i;
const DOCUMENT = /\.(pdf|docx?|xlsx?|pptx?|odt|rtf|txt|md|csv|epub)$/i;

function sumUp(files: readonly PathNode[]): ExportContents {
  const count = (isOne: (file: PathNode) => boolean) => files.filter(isOne).length;
  const isRecording = ({ name, path }: PathNode) => RECORDING.test(name) || UNNAMED_RECORDING.test(path);
  return {
    fileCount: files.length,
    totalBytes: files.reduce((sum, { size }) => sum + size, 0),
    pictureCount: count(
      (file) => PICTURE.test(file.name) || (UNNAMED_PICTURE.test(file.name) && !isRecording(file)),
    ),
    recordingCount: count(isRecording),
    documentCount: count(({ name }) => DOCUMENT.test(name)),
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

/** The file's or folder's own name. */
export const nameOfPath = (path: string): string => path.split(/[\\/]/).findLast(Boolean) ?? path;

export const isWholePath = (path: string): boolean => /^(\/|\\\\|[a-z]:[/\\])/i.test(path);

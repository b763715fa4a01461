import type { PathNode } from "../../../../../shared/channels/filesystem.ts";
import type { ImporterDescriptor } from "../../../../../shared/datasources/datasource-descriptor.ts";
import { IMPORTABLE_DATASOURCES } from "../../../../../shared/datasources/datasources.ts";
import type {
  ExportContents,
  RecognisedExport,
  Recognition,
} from "../../../../../shared/imports/recognition.ts";
import { needsFile, readsSingleFiles } from "../archives/needs-file.ts";
import { type ExportNode, listBelow } from "./export-node.ts";
import type { Proof } from "./identify.ts";
import { isOfType } from "./is-of-type.ts";
import { MOST_ENTRIES } from "./look-at-path.ts";

/** Of one account, the older ones are no longer wanted. */
const MOST_EXPORTS = 6;

/** What is to be known of an importer to tell its exports from others. */
export interface Wanted
  extends Pick<
    ImporterDescriptor,
    "supportedTypes" | "supportsDirectory" | "supportsMultipleFiles" | "guide"
  > {
  /** That of the kind of source. */
  readonly id: string;
  readonly name: string;
}

/** By the paths of the files whose content tells more than their names. */
export type Proofs = ReadonlyMap<string, Proof>;

const NO_PROOFS: Proofs = new Map();

export function recogniseExport(
  chosen: readonly ExportNode[],
  importer: Wanted,
  proofs = NO_PROOFS,
): Recognition {
  return new ExportRecogniser(importer, proofs).recognise(chosen);
}

/** Whether an archive can stand for the folder: what a program goes on using is no export, and has to stay where it is. */
export const canBePacked = ({ supportedTypes, guide }: Wanted): boolean =>
  guide.mainFile ? !guide.mainFile.isInUse : supportedTypes.length > 0;

/** Whether what was chosen was looked at to its end. */
export function isWhole(chosen: ExportNode): boolean {
  if (chosen.isArchive) return true;
  const { folders, files } = listBelow(chosen);
  return folders.length + files.length < MOST_ENTRIES;
}

class ExportRecogniser {
  readonly #importer: Wanted;
  readonly #proofs: Proofs;

  constructor(importer: Wanted, proofs: Proofs) {
    this.#importer = importer;
    this.#proofs = proofs;
  }

  recognise(chosen: readonly ExportNode[]): Recognition {
    const together = this.#joinFiles(chosen);
    if (together) return { exports: [together] };
    const foundIn = chosen.map((each) =>
      each.isArchive
        ? this.#findPacked(each)
        : this.#findExports(each).map((place) => this.#describe(place, isWhole(each))),
    );
    const exports = foundIn.flat();
    const [only, ...further] = exports;
    if (only && further.length === 0) {
      const leftOut = chosen.filter((_, index) => foundIn[index]!.length === 0).map(({ name }) => name);
      return { exports: [{ ...only, ...(leftOut.length > 0 && { leftOut }) }] };
    }
    const most = this.#importer.guide.mainFile?.isWhole ? exports.length : MOST_EXPORTS;
    if (only) return { exports: exports.toSorted(byAge).slice(0, most) };
    const [first] = chosen;
    return first ? { exports, obstacle: this.#explain(first) } : { exports };
  }

  /** Several files make one import where the importer takes them so, also all those of a folder if it takes none. */
  #joinFiles(chosen: readonly ExportNode[]): RecognisedExport | undefined {
    const { supportsDirectory, supportsMultipleFiles } = this.#importer;
    if (!supportsMultipleFiles || supportsDirectory === true) return undefined;
    if (chosen.some((each) => each.isArchive || !isWhole(each))) return undefined;
    if (chosen.some((each) => each.isDirectory && this.#takesFolder(each))) return undefined;
    const files = chosen.flatMap((each) => listBelow(each).files).filter((file) => this.#isSupported(file));
    const [first, ...others] = files;
    if (!first || others.length === 0) return undefined;
    const leftOut = chosen.filter((each) => !each.isDirectory && !files.includes(each));
    const [folder, ...more] = chosen;
    return {
      ...first,
      updatedAt: new Date(Math.max(...files.map((file) => Number(file.updatedAt)))),
      isCertain: true,
      isUnmistakable: false,
      isProven: true,
      contents: sumUp(files),
      files,
      ...(folder!.isDirectory && more.length === 0 && { folderName: folder!.name }),
      ...(leftOut.length > 0 && { leftOut: leftOut.map(({ name }) => name) }),
    };
  }

  /** An archive is one export as a whole, unless it holds several that can only be imported one by one. */
  #findPacked(archive: ExportNode): readonly RecognisedExport[] {
    if (!canBePacked(this.#importer)) return [];
    const places = this.#findExports(archive);
    const [first, ...others] = places;
    if (!first) return [];
    const { supportsDirectory, supportsMultipleFiles, guide } = this.#importer;
    const isJoined = others.length === 0 || (supportsMultipleFiles && supportsDirectory !== true);
    // Only by its own path, a file is known for what it is without the name that says so.
    const isNamed = first.isDirectory || !guide.mainFile?.isWhole;
    if (!isJoined || !isNamed) {
      return places.map((place) => ({ ...this.#describe(place, true), isDirectory: false, isPacked: true }));
    }
    const { children: _, ...itself } = archive;
    const contents = this.#sumUp(places);
    return [{ ...this.#describe(first, true), ...itself, isDirectory: false, isPacked: true, contents }];
  }

  #findExports(chosen: ExportNode): readonly ExportNode[] {
    const { supportsDirectory, guide } = this.#importer;
    const { mainFile } = guide;
    const { folders, files } = listBelow(chosen);
    const isOwn = (file: ExportNode) => this.#isSupported(file);
    const isAllKnown = isWhole(chosen);
    const exportsIn = (folder: ExportNode): readonly ExportNode[] => {
      const found = folder.children?.filter((each) => this.#isMain(each, isAllKnown)) ?? [];
      const isNamed = found.length === 1 && mainFile?.pattern.test(found[0]!.name);
      if (mainFile?.isWhole && !isNamed) return found;
      return found.length > 0 ? [folder] : [];
    };
    if (!chosen.isDirectory) return supportsDirectory !== true && isOwn(chosen) ? [chosen] : [];
    if (!this.#takesFolder(chosen)) return files.filter(isOwn);
    // Without a main file, whatever lies deeper belongs to the export too.
    if (!mainFile) return files.some(isOwn) ? [chosen] : [];
    const own = exportsIn(chosen);
    return own.length > 0 ? own : folders.flatMap(exportsIn);
  }

  #describe(place: ExportNode, isAllKnown: boolean): RecognisedExport {
    const { children, ...itself } = place;
    const { mainFile } = this.#importer.guide;
    const candidates = place.isDirectory ? (children ?? []) : [place];
    const main = candidates.find((each) => this.#isMain(each, isAllKnown));
    const isUnmistakable = candidates.some(({ name }) => mainFile?.neighbours?.test(name));
    const isProven = !mainFile || isUnmistakable || (main !== undefined && this.#isProven(main));
    return {
      ...itself,
      updatedAt: (main ?? place).updatedAt,
      isCertain: main !== undefined,
      isUnmistakable,
      isProven,
      ...(isAllKnown && { contents: this.#sumUp([place]) }),
    };
  }

  #isMain(node: ExportNode, isAllKnown: boolean): boolean {
    const { mainFile } = this.#importer.guide;
    if (!mainFile) return false;
    const proof = this.#proofs.get(node.path);
    if (proof) return this.#isProven(node);
    if (!mainFile.pattern.test(node.name)) return false;
    const { folderOf } = mainFile;
    if (folderOf === undefined) return !node.isDirectory;
    // What makes the difference may lie deeper than anybody looked.
    return node.isDirectory && (!isAllKnown || listBelow(node).files.some(({ name }) => folderOf.test(name)));
  }

  /** Importers of records take a folder only if nothing else is in it. */
  #takesFolder(folder: ExportNode): boolean {
    const { supportsDirectory, guide } = this.#importer;
    if (!supportsDirectory) return false;
    if (guide.mainFile || !readsSingleFiles(this.#importer)) return true;
    const { folders, files } = listBelow(folder);
    return (
      folders.length === 0 && files.every((file) => file.name.startsWith(".") || this.#isSupported(file))
    );
  }

  /** Without what lies beside the records, such as the photos in a download of everything. */
  #sumUp(places: readonly ExportNode[]): ExportContents {
    const files = places.flatMap((place) => listBelow(place).files);
    return sumUp(files.filter((file) => needsFile(file.name, this.#importer) || this.#isProven(file)));
  }

  #isSupported(file: ExportNode): boolean {
    const { supportedTypes } = this.#importer;
    if (supportedTypes.length === 0) return true;
    if (this.#proofs.has(file.path)) return this.#isProven(file);
    return isOfType(file.name, supportedTypes);
  }

  #isProven({ path }: Pick<ExportNode, "path">): boolean {
    const proof = this.#proofs.get(path);
    return proof !== undefined && "kind" in proof && proof.kind === this.#importer.id;
  }

  #explain(chosen: ExportNode): string {
    const { name, supportsDirectory, guide } = this.#importer;
    const known = findRefusal([chosen], this.#proofs) ?? this.#findOtherKind(chosen);
    if (known) return known;
    if (chosen.isArchive && !canBePacked(this.#importer)) {
      return "This has to be chosen where it lies, not as an archive.";
    }
    if (chosen.isDirectory) return this.#explainFolder(chosen);
    if (isPackedOtherwise(chosen.name)) return explainPacked(chosen.name);
    if (supportsDirectory === true) {
      return `An export of ${name} is a folder. Choose the one that this file is in.`;
    }
    const folder = supportsDirectory ? "a folder, or " : "";
    if (!guide.mainFile) return `Choose ${folder}a file that ends in ${this.#listTypes()}.`;
    return `An export of ${name} is ${folder}a file that ends in ${this.#listTypes()}.`;
  }

  /** For who has chosen the export of another service. */
  #findOtherKind(chosen: ExportNode): string | undefined {
    for (const { path, name } of listBelow(chosen).files) {
      const proof = this.#proofs.get(path);
      if (!proof || !("kind" in proof) || this.#isProven({ path })) continue;
      const other = IMPORTABLE_DATASOURCES.find(({ id }) => id === proof.kind);
      if (other) return `This comes from ${other.name}. Choose “Another kind” to import it.`;
      if (path === chosen.path) return `“${name}” is no export of ${this.#importer.name}.`;
    }
    return undefined;
  }

  #explainFolder({ children = [], isArchive }: ExportNode): string {
    const { name, guide } = this.#importer;
    const what = isArchive ? "archive" : "folder";
    if (children.length === 0) return `This ${what} is empty, or Kestrune may not read it.`;
    const packed = children.find((each) => isPackedOtherwise(each.name, isArchive));
    if (packed) return explainPacked(packed.name);
    if (!guide.mainFile) return `This ${what} has no file that ends in ${this.#listTypes()}.`;
    return `There is no export of ${name} in this ${what}: it has no ${guide.mainFile.name}.`;
  }

  #listTypes(): string {
    return this.#importer.supportedTypes.map((type) => (type.includes(".") ? type : `.${type}`)).join(" or ");
  }
}

const byAge = (one: RecognisedExport, other: RecognisedExport) =>
  Number(other.updatedAt) - Number(one.updatedAt);

/** What is known of the content of something that nothing here reads. */
export function findRefusal(chosen: readonly ExportNode[], proofs: Proofs): string | undefined {
  for (const { path } of chosen.flatMap((each) => listBelow(each).files)) {
    const proof = proofs.get(path);
    if (proof && "refusal" in proof) return proof.refusal;
  }
  return undefined;
}

/** Archives that can't be opened here; within another archive, no archive can. */
export const isPackedOtherwise = (name: string, isInArchive = false): boolean =>
  /\.(rar|7z|tar|t?gz|bz2|xz)$/i.test(name) || (isInArchive && /\.zip$/i.test(name));

export const explainPacked = (name: string): string =>
  `“${name}” is packed in a way that Kestrune can't open. Unpack it, and choose what you get.`;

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

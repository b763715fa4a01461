import { dirname } from "node:path";
import type { PathNode } from "../../../../../shared/channels/filesystem.ts";
import { IMPORTABLE_DATASOURCES } from "../../../../../shared/datasources/datasources.ts";
import type {
  ExportContents,
  RecognisedExport,
  Recognition,
  RefusedFiles,
} from "../../../../../shared/imports/recognition.ts";
import {
  advise,
  explainPacked,
  isPackedOtherwise,
  NEEDS_FOLDER,
  type Refusal,
  refuseFile,
} from "../../../../../shared/imports/refusal.ts";
import { isInside } from "../../../filesystem/guards/is-inside.ts";
import { findNamed } from "../archives/locate-export.ts";
import { readsSingleFiles } from "../archives/needs-file.ts";
import { explainRefusal, findRefusal, nameEndings, nameFiles } from "./explain-refusal.ts";
import { isMainOf, takeExportFolder } from "./export-folder.ts";
import { type ExportNode, isUnseen, listBelow, listFiles } from "./export-node.ts";
import { isOfType } from "./is-of-type.ts";
import {
  type Findings,
  isOfAnyFiles,
  isOfFolders,
  isPartOfFolder,
  isProvenFor,
  isRenamed,
  takeOwnFiles,
  type Wanted,
} from "./own-files.ts";

const NOTHING_FOUND: Findings = { proofs: new Map() };

export function recogniseExport(
  chosen: readonly ExportNode[],
  importer: Wanted,
  findings = NOTHING_FOUND,
): Recognition {
  return new ExportRecogniser(importer, findings).recognise(chosen);
}

/** Whether an archive can stand for the folder: what a program goes on using is no export, and has to stay where it is. */
export const canBePacked = ({ supportedTypes, guide }: Wanted): boolean =>
  guide.mainFile ? !guide.mainFile.isInUse : supportedTypes.length > 0;

/** Whether what was chosen was looked at to its end. */
const isWhole = (chosen: ExportNode): boolean => chosen.isPart !== true;

class ExportRecogniser {
  readonly #importer: Wanted;
  readonly #findings: Findings;
  readonly #filesOf = new WeakMap<ExportContents, readonly ExportNode[]>();

  constructor(importer: Wanted, findings: Findings) {
    this.#importer = importer;
    this.#findings = findings;
  }

  recognise(chosen: readonly ExportNode[]): Recognition {
    const found = this.#find(chosen);
    const [only, ...others] = found.exports;
    const taken = only?.contents && this.#filesOf.get(only.contents);
    if (!only || !taken || others.length > 0) return found;
    const isTaken = new Set(taken);
    const files = chosen.flatMap(listFiles).filter((file) => !isTaken.has(file));
    if (files.length === 0) return found;
    return { exports: [{ ...only, refused: explainOthers(files, chosen, this.#findings) }] };
  }

  #find(chosen: readonly ExportNode[]): Recognition {
    const together = this.#joinFiles(chosen);
    if (together) return { exports: [together] };
    const exports = chosen.flatMap((each) =>
      each.isArchive
        ? this.#findPacked(each)
        : this.#findExports(each).map((place) => this.#describe(place, isWhole(each))),
    );
    if (exports.length > 0) return { exports: exports.toSorted(byAge) };
    const [first] = chosen;
    return first ? { exports, obstacle: this.#explain(first) } : { exports };
  }

  /** Several files make one import where the importer takes them so, also all those of a folder if it takes none. */
  #joinFiles(chosen: readonly ExportNode[]): RecognisedExport | undefined {
    const { supportsDirectory, supportsMultipleFiles } = this.#importer;
    if (!supportsMultipleFiles || supportsDirectory === true) return undefined;
    if (chosen.some((each) => each.isArchive || !isWhole(each))) return undefined;
    if (chosen.some((each) => each.isDirectory && this.#takesFolder(each))) return undefined;
    const files = chosen.flatMap(listFiles).filter((file) => this.#isSupported(file));
    const [first, ...others] = files;
    if (!first || others.length === 0) return undefined;
    const [folder, ...more] = chosen;
    return {
      ...first,
      updatedAt: new Date(Math.max(...files.map((file) => Number(file.updatedAt)))),
      isCertain: true,
      isUnmistakable: false,
      isProven: true,
      contents: this.#describeFiles(files),
      files,
      ...(folder!.isDirectory && more.length === 0 && { folderName: folder!.name }),
    };
  }

  /** An archive is one export as a whole, unless it holds several that can only be imported one by one. */
  #findPacked(archive: ExportNode): readonly RecognisedExport[] {
    if (!canBePacked(this.#importer)) return [];
    const places = this.#findExports(archive);
    const [first, ...others] = places;
    if (!first) return [];
    const { supportsDirectory, supportsMultipleFiles } = this.#importer;
    const isJoined = others.length === 0 || (supportsMultipleFiles && supportsDirectory !== true);
    if (!isJoined || !(supportsMultipleFiles || isFoundByName(first, archive, this.#importer))) {
      return places.map((place) => ({ ...this.#describe(place, true), isDirectory: false, isPacked: true }));
    }
    const { children: _, ...itself } = archive;
    const contents = this.#sumUp(places);
    return [{ ...this.#describe(first, true), ...itself, isDirectory: false, isPacked: true, contents }];
  }

  #findExports(chosen: ExportNode): readonly ExportNode[] {
    const { supportsDirectory, guide } = this.#importer;
    const { mainFile } = guide;
    const isOwn = (file: ExportNode) => this.#isSupported(file);
    const isAllKnown = isWhole(chosen);
    const isMain = (each: ExportNode) => this.#isMain(each, isAllKnown);
    const exportsIn = (folder: ExportNode): readonly ExportNode[] => {
      const found = folder.children?.filter(isMain) ?? [];
      if (!mainFile?.isWhole) return found.length > 0 ? [folder] : [];
      const [only, ...others] = found;
      const isNamed = only !== undefined && others.length === 0 && mainFile.pattern.test(only.name);
      // Of a folder, its importer reads one.
      return isNamed && listBelow(folder).files.filter(isMain).length === 1 ? [folder] : found;
    };
    if (!chosen.isDirectory) return supportsDirectory !== true && isOwn(chosen) ? [chosen] : [];
    if (!this.#takesFolder(chosen)) return listFiles(chosen).filter(isOwn);
    // Without a main file, whatever lies deeper belongs to the export too.
    if (!mainFile) return listFiles(chosen).some(isOwn) ? [chosen] : [];
    const own = exportsIn(chosen);
    if (own.length > 0 && !mainFile.isWhole) return own;
    const found = [...own, ...listBelow(chosen).folders.flatMap(exportsIn)];
    if (found.length > 0) return found;
    return listFiles(chosen).filter((file) => this.#isRenamed(file));
  }

  #describe(place: ExportNode, isAllKnown: boolean): RecognisedExport {
    const { children, ...itself } = place;
    const { mainFile } = this.#importer.guide;
    const candidates = place.isDirectory ? (children ?? []) : [place];
    const isMain = (each: ExportNode) => this.#isMain(each, isAllKnown) || this.#isRenamed(each);
    const main = candidates.find(isMain);
    const isUnmistakable = candidates.some(({ name }) => mainFile?.neighbours?.test(name));
    const isProven = !mainFile || isUnmistakable || (main !== undefined && this.#isProven(main));
    return {
      ...itself,
      updatedAt: (main ?? place).updatedAt,
      isCertain: main !== undefined,
      isUnmistakable,
      isProven,
      ...(isAllKnown && { contents: this.#sumUp([place]) }),
      ...this.#listFilesOf(place),
    };
  }

  /** An import takes only what belongs to its export, and copies nothing else of the folder. */
  #listFilesOf(place: ExportNode): Pick<RecognisedExport, "files"> {
    if (!place.isDirectory || place.isArchive || !isOfFolders(this.#importer)) return {};
    // What a program goes on writing is followed where it lies.
    if (this.#importer.guide.mainFile?.isInUse) return {};
    const { isMixed, nodes } = takeExportFolder(place, this.#importer, this.#findings);
    return isMixed ? { files: nodes.map(({ children: _, ...node }) => node) } : {};
  }

  #isMain(node: ExportNode, isAllKnown: boolean): boolean {
    return isMainOf(node, this.#importer, this.#findings, isAllKnown);
  }

  #isRenamed(file: ExportNode): boolean {
    return isRenamed(file, this.#importer, this.#findings);
  }

  /** Importers of records take a folder only if nothing else is in it. */
  #takesFolder(folder: ExportNode): boolean {
    const { supportsDirectory, guide } = this.#importer;
    if (!supportsDirectory) return false;
    if (guide.mainFile || !readsSingleFiles(this.#importer)) return true;
    const { children = [] } = folder;
    return children.every((each) => isUnseen(each.name) || (!each.isDirectory && this.#isSupported(each)));
  }

  /** Without what lies beside the records, such as the photos in a download of everything. */
  #sumUp(places: readonly ExportNode[]): ExportContents {
    return this.#describeFiles(places.flatMap((place) => this.#take(place)));
  }

  #describeFiles(files: readonly ExportNode[]): ExportContents {
    const contents = sumUp(files);
    this.#filesOf.set(contents, files);
    return contents;
  }

  #take(place: ExportNode): readonly ExportNode[] {
    if (!place.isDirectory) return [place];
    if (isOfFolders(this.#importer)) return takeExportFolder(place, this.#importer, this.#findings).files;
    return takeOwnFiles(listFiles(place), this.#importer, this.#findings);
  }

  #isSupported(file: ExportNode): boolean {
    const { supportedTypes } = this.#importer;
    if (supportedTypes.length === 0) return true;
    if (this.#findings.proofs.has(file.path)) return this.#isProven(file);
    return isOfType(file.name, supportedTypes);
  }

  #isProven(file: ExportNode): boolean {
    return isProvenFor(this.#importer, file, this.#findings);
  }

  #explain(chosen: ExportNode): Refusal {
    const known = findRefusal(chosen, this.#findings) ?? this.#findOtherKind(chosen);
    if (known) return known;
    if (chosen.isArchive && isOfAnyFiles(this.#importer)) return explainRefusal(chosen, this.#findings);
    if (chosen.isArchive && !canBePacked(this.#importer)) {
      return advise("Kestrune can’t take this out of an archive.", "Choose it where it lies.");
    }
    if (chosen.isDirectory) return this.#explainFolder(chosen);
    if (isPackedOtherwise(chosen.name)) return explainPacked(chosen.name);
    if (this.#needsFolder(chosen)) {
      return { ...NEEDS_FOLDER, nextStep: { type: "take-folder", path: dirname(chosen.path) } };
    }
    const refusal = refuseFile(chosen.name);
    return refusal === NEEDS_FOLDER ? this.#explainFile(chosen) : refusal;
  }

  #needsFolder(file: ExportNode): boolean {
    const { supportsDirectory, guide } = this.#importer;
    if (supportsDirectory !== true) return false;
    return guide.mainFile ? isPartOfFolder(file, this.#importer, this.#findings) : this.#isSupported(file);
  }

  #explainFile({ name }: ExportNode): Refusal {
    const { supportsDirectory } = this.#importer;
    const wanted = [
      ...(supportsDirectory ? ["a folder"] : []),
      ...(supportsDirectory === true ? [] : [`a file that ends in ${this.#listTypes()}`]),
    ];
    return advise(`“${name}” is of another kind.`, `Choose ${wanted.join(", or ")}.`);
  }

  /** For who has chosen the export of another service. */
  #findOtherKind(chosen: ExportNode): Refusal | undefined {
    for (const file of listBelow(chosen).files) {
      const { path, name } = file;
      const proof = this.#findings.proofs.get(path);
      if (!proof || !("kind" in proof) || this.#isProven(file)) continue;
      const other = IMPORTABLE_DATASOURCES.find(({ id }) => id === proof.kind);
      if (other) {
        const nextStep = { type: "take-kind", kind: other.id, paths: [chosen.path] } as const;
        return { reason: `This comes from ${other.name}.`, nextStep };
      }
      if (path === chosen.path && !isOfAnyFiles(this.#importer)) {
        return advise(`“${name}” is no export of ${this.#importer.name}.`, "Choose another file.");
      }
    }
    return undefined;
  }

  #explainFolder(folder: ExportNode): Refusal {
    const { children = [], isArchive } = folder;
    const { name, guide } = this.#importer;
    const what = isArchive ? "archive" : "folder";
    const another = "Choose another one.";
    if (children.length === 0) return advise(`This ${what} is empty, or Kestrune may not read it.`, another);
    const packed = children.find((each) => isPackedOtherwise(each.name, isArchive));
    if (packed) return explainPacked(packed.name);
    // Such as a folder of single mails.
    const [refusal, ...others] = new Set(listFiles(folder).map((file) => refuseFile(file.name)));
    if (refusal && refusal !== NEEDS_FOLDER && others.length === 0) return refusal;
    if (!guide.mainFile)
      return advise(`This ${what} has no file that ends in ${this.#listTypes()}.`, another);
    return advise(
      `There is no export of ${name} in this ${what}: it has no ${guide.mainFile.name}.`,
      another,
    );
  }

  #listTypes(): string {
    return this.#importer.supportedTypes.map((type) => (type.includes(".") ? type : `.${type}`)).join(" or ");
  }
}

/** Whether an import that is given the whole archive finds what lies at a place in it. */
function isFoundByName(place: ExportNode, archive: ExportNode, importer: Wanted): boolean {
  const { folders, files } = listBelow(archive);
  const named = findNamed([...folders, ...files], importer);
  return named.length > 0 && named.every(({ path }) => isInside(place.path, path));
}

const byAge = (one: RecognisedExport, other: RecognisedExport) =>
  Number(other.updatedAt) - Number(one.updatedAt);

const MOST_NAMED = 3;

/** "“a.jpg” stays out", for files that an import of one kind doesn't take. */
export function explainOthers(
  files: readonly ExportNode[],
  chosen: readonly ExportNode[],
  findings: Findings,
): readonly RefusedFiles[] {
  if (files.length === 0) return [];
  if (chosen.some(({ isDirectory }) => isDirectory)) {
    const nextStep = { type: "take-all", paths: chosen.map(({ path }) => path) } as const;
    return [{ name: chosen[0]!.name, reason: tellOthers(files), nextStep, fileCount: files.length }];
  }
  const byRefusal = Map.groupBy(files, (file) => explainRefusal(file, findings));
  return [...byRefusal].map(([refusal, group]) => {
    const stay = `${nameFiles(group)} ${group.length === 1 ? "stays" : "stay"} out.`;
    const told = refusal === NEEDS_FOLDER ? advise(stay, "Drop the folder to import everything.") : refusal;
    return { name: group.length === 1 ? group[0]!.name : nameFiles(group), ...told, fileCount: group.length };
  });
}

function tellOthers(files: readonly ExportNode[]): string {
  const count = files.length;
  if (count > MOST_NAMED) return `${count.toLocaleString("en")} files stay out${nameEndings(files)}.`;
  return `${nameFiles(files)} ${count === 1 ? "stays" : "stay"} out.`;
}

const PICTURE = /\.(png|jpe?g|webp|gif|heic|avif|bmp|tiff?|svg)$/i;
const RECORDING = /\.(wav|mp3|m4a|ogg|opus|flac|aac|mp4|mov|webm)$/i;
/** Some services hand out pictures and recordings under a name that tells neither, the latter in a folder of their own. */
const UNNAMED_PICTURE = /^file[-_].+\.dat$/i;
const UNNAMED_RECORDING = /[\\/]audio[\\/][^\\/]+\.dat$/i;
const DOCUMENT = /\.(pdf|docx?|xlsx?|pptx?|odt|rtf|txt|md|csv|epub)$/i;

export function sumUp(files: readonly PathNode[]): ExportContents {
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

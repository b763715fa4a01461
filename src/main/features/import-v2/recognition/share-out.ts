import { basename, dirname, sep } from "node:path";
import { MARKDOWN } from "../../../../../shared/datasources/sources/markdown.ts";
import { PDF } from "../../../../../shared/datasources/sources/pdf.ts";
import { WORD } from "../../../../../shared/datasources/sources/word.ts";
import type { Refusal } from "../../../../../shared/imports/refusal.ts";
import { isInside } from "../../../filesystem/guards/is-inside.ts";
import { explainBesideProgram } from "./explain-refusal.ts";
import { isMainOf, takeExportFolder } from "./export-folder.ts";
import { type ExportNode, isUnseen, listFiles } from "./export-node.ts";
import { gatherParts, OLDER_PART } from "./gather-parts.ts";
import {
  type Findings,
  isOfAnyFiles,
  isOfDocuments,
  isOfFolders,
  isProvenFor,
  isRenamed,
  isSurelyOwn,
  takeOwnFiles,
  type Wanted,
} from "./own-files.ts";
import { canBePacked, recogniseExport } from "./recognise-export.ts";

/** Some of the chosen files, which make one import. */
export interface Share {
  readonly paths: readonly string[];
  readonly name: string;
  /** Several when nobody can tell which it is. */
  readonly importers: readonly Wanted[];
  readonly files: readonly ExportNode[];
  readonly isInParts?: true;
  /** Whose files are already taken care of, when the import reads the folder around them. */
  readonly otherPlaces?: readonly string[];
}

/** What no import takes of a folder or an archive. */
export interface Remainder {
  readonly of: ExportNode;
  readonly files: readonly ExportNode[];
  /** Where it isn't merely that nobody reads them. */
  readonly refusal?: Refusal;
}

export interface SharedFiles {
  readonly shares: readonly Share[];
  readonly remainders: readonly Remainder[];
}

/** By the paths of the archives that lie in a folder. */
export type OpenedArchives = ReadonlyMap<string, ExportNode>;

/**
 * Shares out the files of a folder or an archive. Each of them belongs to one import or to a remainder in the end, since
 * whatever is taken is taken off the list of them all.
 */
export const shareOut = (
  chosen: ExportNode,
  importers: readonly Wanted[],
  findings: Findings,
  archives: OpenedArchives = new Map(),
): SharedFiles => new Sharing(chosen, importers, findings, archives).shareOut();

const MOST_PATHS = 5_000;
/** Programs have few of them among their own files. */
const TELLING_DOCUMENTS: readonly string[] = [WORD.id, PDF.id];

interface Claim {
  readonly importer: Wanted;
  /** By which it knows its export. */
  readonly main: ExportNode;
  /** What speaks for it, the more telling the lower. */
  readonly rank: number;
  /** What of the folder belongs to it. */
  readonly nodes: readonly ExportNode[];
  readonly files: readonly ExportNode[];
  readonly isMixed: boolean;
  readonly isOfProgram: boolean;
  readonly innerFolders: readonly ExportNode[];
}

class Sharing implements SharedFiles {
  readonly shares: Share[] = [];
  readonly remainders: Remainder[] = [];
  readonly #chosen: ExportNode;
  readonly #importers: readonly Wanted[];
  readonly #findings: Findings;
  readonly #archives: OpenedArchives;
  readonly #left: Set<ExportNode>;
  /** The folders and files that have been taken. */
  readonly #takenPlaces: string[] = [];
  /** Folders in which programs keep what they go on writing, among other things. */
  readonly #programFolders: ExportNode[] = [];

  constructor(
    chosen: ExportNode,
    importers: readonly Wanted[],
    findings: Findings,
    archives: OpenedArchives,
  ) {
    this.#chosen = chosen;
    this.#importers = chosen.isArchive ? importers.filter(canBePacked) : importers;
    this.#findings = findings;
    this.#archives = archives;
    this.#left = new Set(listFiles(chosen));
  }

  shareOut(): SharedFiles {
    this.#takeExports();
    this.#takeRecords();
    if (this.#chosen.isArchive) {
      this.#takePackedDocuments();
      this.#nameChosen();
    } else {
      this.#takeArchives();
      this.#leaveToPrograms();
      this.#takeRest();
      if (this.shares.length === 1 && this.#left.size === 0) this.#nameChosen();
    }
    if (this.#left.size > 0) this.remainders.push({ of: this.#chosen, files: [...this.#left] });
    return this;
  }

  /** Those that are folders. Whatever lies deeper in one belongs to it. */
  #takeExports(): void {
    const folders = [this.#chosen];
    for (const folder of folders) {
      this.#takeParts(folder);
      const [claims, isMixed] = this.#findClaims(folder);
      // Somebody may have unpacked several exports into one folder.
      const rivals = Map.groupBy(claims, ({ main }) => (isMixed ? main : folder));
      for (const group of rivals.values()) {
        const files = this.#take(group.flatMap((claim) => claim.files));
        if (files.length === 0) continue;
        const { path, name } = folder;
        this.shares.push({ paths: [path], name, importers: group.map(({ importer }) => importer), files });
        const isOfProgram = group.some((claim) => claim.isOfProgram);
        if (isOfProgram) this.#programFolders.push(folder);
        const nodes = group.flatMap((claim) => claim.nodes);
        this.#takenPlaces.push(...(isMixed && !isOfProgram ? nodes.map((node) => node.path) : [path]));
      }
      if (claims.length > 0 && !isMixed) {
        folders.push(...claims.flatMap(({ innerFolders }) => innerFolders));
        continue;
      }
      const { children = [] } = folder;
      folders.push(...children.filter((each) => each.isDirectory && !each.isClosed && !isUnseen(each.name)));
    }
  }

  /** Of an export that was downloaded in parts. */
  #takeParts(folder: ExportNode): void {
    const { children = [] } = folder;
    const nodes = children.map((child) => this.#archives.get(child.path) ?? child);
    const gathered = gatherParts(nodes, this.#findings);
    const importer = this.#importers.find(({ id }) => id === gathered?.kind);
    if (!gathered || !importer) return;
    const { parts, olderParts, lists } = gathered;
    // An archive in a folder is one of its files.
    const filesOf = (wanted: readonly ExportNode[]) =>
      children.filter(({ path }) => wanted.some((each) => each.path === path)).flatMap(listFiles);
    this.#take(filesOf([...parts, ...lists]));
    const all = [...parts, ...lists].flatMap(listFiles);
    // Out of an archive, they come together.
    const places = this.#chosen.isArchive ? [folder] : parts;
    const paths = places.map(({ path }) => path);
    this.shares.push({ paths, name: places[0]!.name, importers: [importer], files: all, isInParts: true });
    for (const part of olderParts) {
      this.remainders.push({ of: part, files: this.#take(filesOf([part])), refusal: OLDER_PART });
    }
    this.#takenPlaces.push(...[...parts, ...olderParts, ...lists].map(({ path }) => path));
  }

  /** The importers for which most speaks, and whether the folder holds other things as well. */
  #findClaims(folder: ExportNode): readonly [claims: readonly Claim[], isMixed: boolean] {
    const { children = [] } = folder;
    const claims = this.#importers.filter(isOfFolders).flatMap((importer): Claim[] => {
      const main = children.find((each) => isMainOf(each, importer, this.#findings, !this.#chosen.isPart));
      if (!main) return [];
      const { isUnmistakable, ...taken } = takeExportFolder(folder, importer, this.#findings);
      const rank = isProvenFor(importer, main, this.#findings) ? 0 : isUnmistakable ? 1 : 2;
      // Many programs call their files so.
      return taken.isMixed && rank === 2 ? [] : [{ importer, main, rank, ...taken }];
    });
    const best = Math.min(...claims.map(({ rank }) => rank));
    // What a program keeps there is its own, whatever else was put beside it.
    const ofPrograms = claims.filter(({ isOfProgram }) => isOfProgram);
    const others = claims.filter(({ rank, isOfProgram }) => rank === best && !isOfProgram);
    const likely = [...ofPrograms, ...others];
    return [likely, likely.some(({ isMixed }) => isMixed)];
  }

  /** Mails, contacts, events and other records stand in files of their own, wherever these lie. */
  #takeRecords(): void {
    for (const importer of this.#importers) {
      const isOfDocument = isOfDocuments(importer);
      if (isOfAnyFiles(importer) || (isOfDocument && !TELLING_DOCUMENTS.includes(importer.id))) continue;
      const left = [...this.#left].filter((file) => !isOfDocument || this.#isBesideProgram(file));
      const isOwn = (file: ExportNode) =>
        isOfFolders(importer)
          ? isRenamed(file, importer, this.#findings)
          : isSurelyOwn(file, importer, this.#findings);
      const files = this.#take(
        isOfFolders(importer) ? left.filter(isOwn) : takeOwnFiles(left, importer, this.#findings, isOwn),
      );
      const own = files.filter(isOwn);
      if (own.length === 0) continue;
      this.#takenPlaces.push(...files.map(({ path }) => path));
      if (importer.supportsMultipleFiles) {
        this.shares.push({
          // A request has room for only so many.
          paths: own.length > MOST_PATHS ? [this.#chosen.path] : own.map(({ path }) => path),
          name: own[0]!.name,
          importers: [importer],
          files,
        });
        continue;
      }
      const others = files.filter((file) => !isOwn(file));
      for (const file of own) {
        const isBeside = (other: ExportNode) =>
          takeOwnFiles([file, other], importer, this.#findings, (each) => each === file).length > 1;
        const { path, name } = placeOfRecords(file, own);
        const all = [file, ...others.filter(isBeside)];
        this.shares.push({ paths: [path], name, importers: [importer], files: all });
      }
    }
  }

  /** An archive that holds no export is one of the files. */
  #takeArchives(): void {
    for (const file of this.#left) {
      const archive = this.#archives.get(file.path);
      if (!archive) continue;
      const inner = new Sharing(archive, this.#importers, this.#findings, new Map());
      inner.#takeExports();
      inner.#takeRecords();
      if (inner.shares.length === 0) continue;
      inner.#takePackedDocuments();
      inner.#nameChosen();
      this.#take([file]);
      this.#takenPlaces.push(file.path);
      this.shares.push(...inner.shares);
      if (inner.#left.size > 0) this.remainders.push({ of: archive, files: [...inner.#left] });
    }
  }

  #isBesideProgram({ path }: ExportNode): boolean {
    return this.#programFolders.some((folder) => isInside(folder.path, path));
  }

  /** Their extensions are full of texts and pictures. */
  #leaveToPrograms(): void {
    const isAll = !this.#chosen.isPart;
    for (const folder of this.#programFolders.toReversed()) {
      const files = this.#take([...this.#left].filter(({ path }) => isInside(folder.path, path)));
      if (files.length === 0 && isAll) continue;
      this.remainders.push({ of: folder, files, refusal: explainBesideProgram(files, isAll) });
    }
  }

  #takePackedDocuments(): void {
    const { path, name } = this.#chosen;
    for (const { importer, files } of this.#findDocuments([...this.#left])) {
      const taken = this.#take(files);
      if (taken.length > 0) this.shares.push({ paths: [path], name, importers: [importer], files: taken });
    }
  }

  /** What one kind takes whole is of that kind. "Files and folders" takes all else. */
  #takeRest(): void {
    const { path, name, isPart, children = [] } = this.#chosen;
    const files = [...this.#left];
    const isCovered = this.#takenPlaces.includes(path);
    if (files.length === 0 && (!isPart || isCovered)) return;
    const documents = this.#findDocuments(files);
    const isVault = children.some((child) => child.name === ".obsidian");
    // Whoever takes it for "Files and folders" all the same doesn't want these twice.
    const otherPlaces = this.#takenPlaces.length > 0 ? { otherPlaces: this.#takenPlaces } : {};
    const notes = documents.find(({ importer }) => isVault && importer.id === MARKDOWN.id);
    const whole = documents.find((each) => each.files.length === files.length);
    const only = isPart ? undefined : (notes ?? whole);
    if (only && this.#takesNoMore(only.importer, only.files)) {
      const taken = this.#take(only.files);
      this.shares.push({ paths: [path], name, importers: [only.importer], files: taken, ...otherPlaces });
      return;
    }
    const ofAnyFiles = this.#importers.filter(isOfAnyFiles);
    if (ofAnyFiles.length === 0) return;
    const taken = this.#take(files);
    this.shares.push({ paths: [path], name, importers: ofAnyFiles, files: taken, ...otherPlaces });
  }

  #findDocuments(files: readonly ExportNode[]) {
    const documents = this.#importers.filter(isOfDocuments).flatMap((importer) => {
      const isOwn = (file: ExportNode) => isSurelyOwn(file, importer, this.#findings);
      const own = takeOwnFiles(files, importer, this.#findings, isOwn);
      // Given only a folder, it would take all texts in it for its own.
      const takesMore =
        importer.supportsDirectory === true &&
        takeOwnFiles(files, importer, this.#findings).length > own.length;
      return own.length === 0 || takesMore ? [] : [{ importer, files: own }];
    });
    // Transcripts may be Word documents, too.
    const isOfTranscripts = ({ importer }: (typeof documents)[number]) => importer.supportsDirectory === true;
    return [...documents.filter(isOfTranscripts), ...documents.filter((each) => !isOfTranscripts(each))];
  }

  /** An import of the whole folder would also take documents that belong to an export in it. */
  #takesNoMore(importer: Wanted, files: readonly ExportNode[]): boolean {
    return (
      this.#takenPlaces.length === 0 ||
      takeOwnFiles(listFiles(this.#chosen), importer, this.#findings).length === files.length
    );
  }

  /** What was chosen goes by its own name wherever a kind has only one export in it. */
  #nameChosen(): void {
    for (const [index, share] of this.shares.entries()) {
      const [importer] = share.importers;
      const ofKind = this.shares.filter(({ importers }) => importers[0] === importer);
      if (!importer || ofKind.length > 1 || isOfAnyFiles(importer) || share.isInParts) continue;
      const { exports } = recogniseExport([this.#chosen], importer, this.#findings);
      const [only, ...others] = exports;
      if (!only || others.length > 0) continue;
      const { path, name } = only.files ? this.#chosen : only;
      this.shares[index] = { ...share, paths: [path], name };
    }
  }

  /** Gives those that nobody else has. */
  #take(files: readonly ExportNode[]): readonly ExportNode[] {
    return files.filter((file) => this.#left.delete(file));
  }
}

/** Apple's programs make a folder of each mailbox, which bears its name. There may be others in it. */
function placeOfRecords(
  { path, name }: ExportNode,
  all: readonly ExportNode[],
): Pick<ExportNode, "path" | "name"> {
  const folder = dirname(path);
  if (name !== "mbox" || !/\.mbox$/i.test(folder)) return { path, name };
  const isAlone = all.every((other) => other.path === path || !other.path.startsWith(`${folder}${sep}`));
  return { path: isAlone ? folder : path, name: basename(folder) };
}

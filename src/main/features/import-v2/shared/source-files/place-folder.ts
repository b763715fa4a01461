import { basename, join, sep } from "node:path";
import { isInside } from "../../../../filesystem/guards/is-inside.ts";
import type { PluginContext } from "../../framework/plugin-context.ts";
import type { SourcePart } from "../../framework/source-part.ts";
import type { EarlierSource } from "./earlier-source.ts";
import { isSameFile } from "./is-same-file.ts";
import { isGone, pathWithin, placeOf } from "./place-of.ts";

/** A file of a chosen folder, by its place in the folder of the source. */
export interface PlacedFile {
  /** From the source's folder down, with "/" between the names. */
  readonly path: string;
  /** By which its entries tell where they came from. */
  readonly sourceFile: string;
}

export interface PlacedFolder {
  readonly isOwn: boolean;
  /** Whether its documents count as chosen one by one, like all others of the source. */
  readonly isOfFiles: boolean;
  /** Finds the place of a file by its path from the chosen folder down. */
  readonly locate: (relativePath: string) => PlacedFile;
  /** What was read to its end, unless the importer reports it as unread. Of a piece, no entry can be gone. */
  readonly parts: readonly SourcePart[];
}

/** To compare files means to read them. */
const MAX_COMPARED_FILES = 100;
const HALF = 0.5;

type KnownFiles = ReadonlyMap<string, { readonly name: string | undefined }>;

/** Names the entries of a chosen folder as they would be called if its files lay there. */
type NameEntries = (locate: (relativePath: string) => string) => readonly string[];

/**
 * Finds out whether a folder is the source's own: it lies at the same place, or has half of the earlier entries at the same
 * paths. Any other is only a piece, whose entries have their names in the whole. `known` are its documents that were chosen
 * before, by their paths.
 */
export function placeFolder(
  path: string,
  nameEntries: NameEntries,
  context: PluginContext,
  known: KnownFiles = new Map(),
): PlacedFolder {
  const { earlierSource, fsApi } = context;
  const folder = placeOf(path, fsApi);
  earlierSource?.noteNamed();
  if (!earlierSource || isOwnFolder(folder, nameEntries, earlierSource)) {
    const sourceFile = earlierSource?.findFolderName() ?? basename(folder);
    return {
      isOwn: true,
      isOfFiles: false,
      locate: (relativePath) => ({ path: relativePath, sourceFile }),
      parts: [{ sourceFile }, ...listChosenWithin(earlierSource)],
    };
  }
  earlierSource.notePiece();
  // No entry tells its whole path, so none can go with it.
  const parts = [{ sourceFile: folder }];
  const isOfFiles = earlierSource.isMadeOfFiles();
  const locate = locateIn(folder, nameEntries, earlierSource, known);
  return {
    isOwn: false,
    isOfFiles,
    locate: (relativePath) => {
      const placed = locate(relativePath);
      return isOfFiles ? { ...placed, sourceFile: placed.path } : placed;
    },
    parts,
  };
}

/** Documents in the folder of the source that were chosen by themselves as well. */
function listChosenWithin(source: EarlierSource | undefined): readonly SourcePart[] {
  // A copy may lack them.
  if (!source?.place || source.isCopy) return [];
  return source.files
    .filter(({ name, path }) => pathWithin(source.place, path) === name)
    .map(({ name: sourceFile }) => ({ sourceFile }));
}

function isOwnFolder(folder: string, nameEntries: NameEntries, source: EarlierSource): boolean {
  // A copy is laid out like the folder of the source, however much of that it has.
  if (source.isCopy || folder === source.place) return true;
  if (source.isMadeOfFiles()) return false;
  const namesakes = nameFiles(nameEntries, (path) => path).filter(({ uid }) => source.isOfFolder(uid));
  return (
    namesakes.length >= source.countEntriesOfFolder() / 2 &&
    compareFiles(namesakes, folder, "", source).others <= HALF
  );
}

interface NamedFile {
  /** What its entry would be called. */
  readonly uid: string;
  /** From the chosen folder down. Nothing where entries are made of several files. */
  readonly path: string | undefined;
}

function nameFiles(nameEntries: NameEntries, locate: (path: string) => string): readonly NamedFile[] {
  const paths: string[] = [];
  const uids = nameEntries((path) => {
    paths.push(path);
    return locate(path);
  });
  const isOneEach = paths.length === uids.length;
  return uids.map((uid, index) => ({ uid, path: isOneEach ? paths[index] : undefined }));
}

/** Whether the file of an entry in this folder of the source is the one that was chosen now. */
function isSame(
  { uid, path }: NamedFile,
  chosenFolder: string,
  folder: string,
  source: EarlierSource,
): boolean | undefined {
  if (path === undefined) return undefined;
  const earlier = { uid, path: join(source.place, folder, path) };
  return isSameFile(join(chosenFolder, path), earlier, source);
}

interface Shares {
  readonly same: number;
  /** Two folders may have files of the same names, such as a "README" for each project. */
  readonly others: number;
}

/** How many of the chosen files are those of the source that have their names, and how many surely aren't, from 0 to 1. */
function compareFiles(
  files: readonly NamedFile[],
  chosenFolder: string,
  folder: string,
  source: EarlierSource,
): Shares {
  const step = Math.ceil(files.length / MAX_COMPARED_FILES);
  const found = files
    .filter((_, index) => index % step === 0)
    .map((file) => isSame(file, chosenFolder, folder, source));
  const shareOf = (answer: boolean) =>
    found.filter((each) => each === answer).length / Math.max(found.length, 1);
  return { same: shareOf(true), others: shareOf(false) };
}

/**
 * Whether it is what is left of a folder that was moved and tidied up, or a copy of some of it. As nobody can tell, its entries
 * are the same, and nothing goes.
 */
function isRestOfMoved(folder: string, nameEntries: NameEntries, source: EarlierSource): boolean {
  if (source.place === "" || !isGone(source.place)) return false;
  return (
    compareFiles(
      nameFiles(nameEntries, (path) => path),
      folder,
      "",
      source,
    ).same > HALF
  );
}

function locateIn(
  folder: string,
  nameEntries: NameEntries,
  source: EarlierSource,
  known: KnownFiles,
): PlacedFolder["locate"] {
  const { place, files } = source;
  const isRest = !source.isMadeOfFiles() && isRestOfMoved(folder, nameEntries, source);
  const chosen = new Map([
    ...files.map((file) => [file.path, file.name] as const),
    ...[...known].flatMap(([path, { name }]) => (name === undefined ? [] : [[path, name] as const])),
  ]);
  const findPlace = (relativePath: string): PlacedFile | undefined => {
    const path = join(folder, relativePath);
    const name = chosen.get(path) ?? (path === place ? basename(path) : undefined);
    if (name !== undefined) return { path: name, sourceFile: name };
    if (isRest) return { path: relativePath, sourceFile: source.findFolderName() ?? basename(place) };
    if (place === "" || !isInside(place, path)) return undefined;
    return { path: pathWithin(place, path), sourceFile: source.findFolderName() ?? basename(place) };
  };
  let foreign: string | undefined;
  return (relativePath) => {
    const place = findPlace(relativePath);
    if (place) return place;
    const filesAt = (start: string) =>
      nameFiles(nameEntries, (path) => findPlace(path)?.path ?? start + path);
    foreign ??= findPlaceOfForeign(folder, filesAt, source);
    return { path: foreign + relativePath, sourceFile: foreign };
  };
}

/** Where a folder from elsewhere has its entries in the source, or can have them without taking the names of others. */
function findPlaceOfForeign(
  folder: string,
  filesAt: (start: string) => readonly NamedFile[],
  source: EarlierSource,
): string {
  // Whatever has its place already is called the same wherever the others lie.
  const placed = new Set(filesAt("/").map(({ uid }) => uid));
  const filesIn = (start: string) => filesAt(start).filter(({ uid }) => !placed.has(uid));
  const isKnown = ({ uid }: NamedFile) => source.countKnown([uid]) > 0;
  const compareAt = (start: string): Shares | undefined => {
    const files = filesIn(start);
    const namesakes = files.filter(isKnown);
    if (namesakes.length === 0 || namesakes.length < files.length / 2) return undefined;
    return compareFiles(namesakes, folder, start, source);
  };
  const isEarlier = (start: string) => (compareAt(start)?.others ?? 1) <= HALF;
  const steps = folder.split(sep).filter((step) => step !== "");
  const ends = steps.map((_, index) => `${steps.slice(-1 - index).join("/")}/`);
  // It, or the folder that it lies in, may have been renamed.
  const others = source.listOtherPlaces().flatMap((place) => [place, `${place}${ends[0]}`]);
  const known = ends.find(isEarlier) ?? others.find((start) => (compareAt(start)?.same ?? 0) > HALF);
  if (known !== undefined) return known;
  for (let number = 1; ; number++) {
    const start = `${basename(folder)}${number === 1 ? "" : `-${number}`}/`;
    if (isEarlier(start) || !filesIn(start).some(isKnown)) return start;
  }
}

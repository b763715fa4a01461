import { existsSync } from "node:fs";
import { basename, join } from "node:path";
import { isInside } from "../../../../filesystem/guards/is-inside.ts";
import type { PluginContext } from "../../framework/plugin-context.ts";
import { haveSameBytes } from "../../pipeline/repairs/have-same-bytes.ts";
import type { EarlierSource } from "./earlier-source.ts";
import { pathWithin, placeOf } from "./place-of.ts";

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
}

type KnownFiles = ReadonlyMap<string, { readonly name: string | undefined }>;

/** Names the entries of a chosen folder as they would be called if its files lay there. */
type NameEntries = (locate: (relativePath: string) => string) => readonly string[];

/**
 * Finds out what the entries of a folder are called in the source: only the path of their files tells. What lies neither in the
 * source's own folder nor in another one that is known has names that nothing else can get. `known` are documents that the
 * vault has already, by their paths from the chosen folder down.
 */
export function placeFolder(
  path: string,
  nameEntries: NameEntries,
  { earlierSource, fsApi }: Pick<PluginContext, "earlierSource" | "fsApi">,
  known: KnownFiles = new Map(),
): PlacedFolder {
  if (!earlierSource) {
    const sourceFile = basename(placeOf(path, fsApi));
    return { isOwn: true, isOfFiles: false, locate: (relativePath) => ({ path: relativePath, sourceFile }) };
  }
  earlierSource.noteNamed();
  const folder = earlierSource.findPlace(path);
  const ownName = earlierSource.findFolderName() ?? basename(earlierSource.place || folder);
  const knownStart = earlierSource.folders.find((each) => each.path === folder)?.name;
  if (earlierSource.isOwnFolder(folder)) {
    const start = knownStart ?? "";
    earlierSource.noteStart(start);
    const sourceFile = start || ownName;
    return {
      isOwn: true,
      isOfFiles: false,
      locate: (relativePath) => ({ path: start + earlierSource.toFormerPath(relativePath), sourceFile }),
    };
  }
  const isOfFiles = earlierSource.isMadeOfFiles();
  const find = findKnown(folder, earlierSource, known);
  const start = find("")
    ? undefined
    : (earlierSource.nextStateOf ?? findFreeName(folder, nameEntries, find, earlierSource));
  earlierSource.notePiece(start);
  const itsStart = start ?? knownStart;
  if (itsStart !== undefined) earlierSource.noteStart(itsStart);
  const names = [...earlierSource.folders.map(({ name }) => name), ...(start ? [start] : [])];
  const chosen = new Set(earlierSource.files.map(({ name }) => name));
  return {
    isOwn: false,
    isOfFiles,
    locate: (relativePath) => {
      const name = find(relativePath) ?? start + earlierSource.toFormerPath(relativePath);
      const isChosen = isOfFiles || chosen.has(name);
      return {
        path: name,
        sourceFile: isChosen ? name : (names.find((each) => name.startsWith(each)) ?? ownName),
      };
    },
  };
}

/** Of the files in a folder that isn't the source's own, those that lie at the same path in that one, too. */
export async function findCopies(
  folder: string,
  relativePaths: readonly string[],
  { earlierSource: source, fsApi }: Pick<PluginContext, "earlierSource" | "fsApi">,
): Promise<KnownFiles> {
  const found = new Map<string, { readonly name: string }>();
  if (!source?.place || source.goesByPlace(source.findPlace(folder))) return found;
  for (const name of relativePaths) {
    const path = fsApi.toPhysicalPath(fsApi.join(folder, name));
    if (await haveSameBytes(path, join(source.place, name)).catch(() => false)) found.set(name, { name });
  }
  return found;
}

/** What the files are called that lie in a folder of the source, or were chosen before. */
function findKnown(
  folder: string,
  { files, folders, place }: EarlierSource,
  known: KnownFiles,
): (relativePath: string) => string | undefined {
  // An archive is noted as a file as well.
  const chosen = new Map(files.filter(({ path }) => path !== folder).map(({ path, name }) => [path, name]));
  const places = [...folders, ...(place === "" ? [] : [{ name: "", path: place }])];
  places.sort((one, other) => other.path.length - one.path.length);
  return (relativePath) => {
    const path = join(folder, relativePath);
    const name = chosen.get(path) ?? known.get(relativePath)?.name;
    if (name !== undefined) return name;
    const holder = places.find((each) => isInside(each.path, path));
    return holder && holder.name + pathWithin(holder.path, path);
  };
}

/** With which the names of a folder from elsewhere can begin, so that nothing else has them now, or gets them later. */
function findFreeName(
  folder: string,
  nameEntries: NameEntries,
  find: (relativePath: string) => string | undefined,
  source: EarlierSource,
): string {
  const taken = new Set([...source.folders.map(({ name }) => name), ...source.listOtherPlaces()]);
  const namesAt = (start: string) => nameEntries((path) => find(path) ?? start + path);
  // Whatever is known is called the same wherever the others lie.
  const known = new Set(namesAt("/"));
  for (let number = 1; ; number++) {
    const name = `${basename(folder)}${number === 1 ? "" : `-${number}`}/`;
    const isTaken = taken.has(name) || (source.place !== "" && existsSync(join(source.place, name)));
    if (!isTaken && !source.hasAny(namesAt(name).filter((uid) => !known.has(uid)))) return name;
  }
}

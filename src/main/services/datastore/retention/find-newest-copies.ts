import { basename, join, posix } from "node:path";
import { canReadTogether } from "../../../../../shared/datasources/can-read-together.ts";
import { IMPORTABLE_DATASOURCES } from "../../../../../shared/datasources/datasources.ts";
import { eventDataDir } from "../../../features/import-v2/packages/event-folders.ts";
import { namesInArchive } from "../../../features/import-v2/packages/source-manifest.ts";
import { DATASOURCE_ALIASES } from "../../../features/import-v2/shared/datasource-aliases.ts";
import { toLikelyName } from "../../../features/import-v2/shared/source-files/file-matches.ts";
import { pathExists } from "../../../libs/path-exists.ts";
import { listFilesOfEntries } from "./list-files-of-entries.ts";
import {
  isFromElsewhere,
  listFilesInFolder,
  listOrigins,
  listRemainingOrigins,
  type Origin,
} from "./list-origins.ts";
import type { PrunedDatastore } from "./prune-link-inputs.ts";

/** A file of a source, or a folder with all that it holds, as one of its events has kept it. */
export interface KeptCopy {
  /** The event's number. */
  readonly sequence: number;
  /** Below the event's `data`. */
  readonly path: string;
  /** What the source calls it. Of files in the folder of a source, it is the way from there; "" is that folder itself. */
  readonly name: string;
}

export interface NewestCopies {
  /** The number of the newest event that has read the source. */
  readonly eventSequence: number;
  /** Of two with the same name, the first counts. */
  readonly copies: readonly KeptCopy[];
  /** Older ones of the same files. Entries may have come from these alone: the newer ones are gone, or don't tell all. */
  readonly earlier: readonly KeptCopy[];
  /** Whether that is just what the newest event has kept. */
  readonly isOfOneEvent: boolean;
  /** What the folder of the source is called, if it was chosen as one. */
  readonly folderName?: string;
  /** The files from which there are entries, but no copy that is as new as these. */
  readonly lost: readonly string[];
  /** Whether the folder of the source has lost some of its files, or never had them. */
  readonly isPartial: boolean;
  /** Whether the importer can do with some files of the source. */
  readonly isReadInParts: boolean;
  /** Whether it can read several of them at once. */
  readonly isReadTogether: boolean;
}

const FIND_ENTRIES = `
  SELECT source_uid AS uid FROM block
  WHERE datastore = (SELECT _id FROM datastore WHERE guid = ?) AND is_entry = 1`;

/**
 * Finds the newest copy of each file from which a datastore has entries, and all else that the newest import has left. No
 * file is taken from an older copy when a newer one of it is gone. Nothing when the newest import has left none at all. To
 * be called in a thread.
 */
export async function findNewestCopies(datastore: PrunedDatastore): Promise<NewestCopies | undefined> {
  const origins = await listOrigins(datastore);
  return origins.length > 0 ? pickNewestCopies(datastore, origins) : undefined;
}

/** The same for whoever can do with older copies: if the newest import has left none, they are `earlier` ones. */
export async function findRemainingCopies(datastore: PrunedDatastore): Promise<NewestCopies | undefined> {
  const origins = await listRemainingOrigins(datastore);
  return origins.length > 0 ? pickNewestCopies(datastore, origins) : undefined;
}

/** The same when the copies that come into question are known. */
export const pickNewestCopies = (
  datastore: PrunedDatastore,
  origins: readonly Origin[],
): Promise<NewestCopies> => new CopySearch(datastore).search(origins);

class CopySearch {
  readonly #datastore: PrunedDatastore;
  readonly #importer: ReturnType<typeof findImporter>;
  readonly #copies: KeptCopy[] = [];
  readonly #lost = new Set<string>();
  /** By which the entries tell their files, or the folder of these. */
  #known: ReadonlySet<string> = new Set();
  #tellFolders = false;
  /** Those of which no copy was found yet. */
  #wanted = new Set<string>();
  #ownFolder: string | undefined;
  /** One that lies in that, or came from elsewhere. */
  #otherFolder: string | undefined;
  /** The files that lie in a folder which was chosen. */
  readonly #found = new Set<string>();
  /** The folders from elsewhere of which there is a copy. An older one may have more of their files. */
  readonly #foundForeign = new Set<string>();
  #isPartial = false;

  constructor(datastore: PrunedDatastore) {
    this.#datastore = datastore;
    this.#importer = findImporter(datastore);
  }

  async search(origins: readonly Origin[]): Promise<NewestCopies> {
    const [newest, ...older] = origins;
    const { isWhole, isOutdated } = newest!;
    const isReadInParts = this.#importer?.isInParts === true;
    // The others can't read together what several exports have brought.
    const others = isReadInParts ? older : [];
    // Those before it may have no copy any more.
    if (isReadInParts && (!isWhole || isOutdated)) this.#wantFilesOfEntries(isOutdated ? origins : others);
    if (!isOutdated) await this.#take(newest!, true);
    for (const origin of others) {
      const isFolderPartial = this.#isPartial && !this.#isFolderOneFile;
      if (this.#wanted.size === 0 || isFolderPartial || origin.isOutdated) break;
      await this.#take(origin, false);
    }
    const { sequence: eventSequence } = newest!;
    const lost = [...this.#lost, ...this.#wanted].filter((name) => !this.#foundForeign.has(name));
    const folderName = this.#nameFolder();
    const copies = this.#copies;
    const isPlain = ({ sequence, path, name }: KeptCopy) =>
      sequence === eventSequence && name === (folderName === undefined ? path : "");
    // Single files that are missing tell their own names, so that nobody takes them for gone from the folder.
    const lacksFolder = this.#tellFolders && this.#ownFolder === undefined;
    const isFolderPartial = this.#isPartial || lacksFolder || lost.some((name) => this.#isOwnFolder(name));
    return {
      eventSequence,
      copies,
      earlier: isReadInParts ? await this.#findEarlier(origins, lost) : [],
      isOfOneEvent: lost.length === 0 && copies.every(isPlain),
      ...(folderName !== undefined && { folderName }),
      lost,
      isPartial: this.#isFolderOneFile ? this.#isPartial : folderName !== undefined && isFolderPartial,
      isReadInParts,
      isReadTogether: this.#importer !== undefined && canReadTogether(this.#importer),
    };
  }

  /** After where the source lies, since only folders within it may have been chosen lately. */
  #nameFolder(): string | undefined {
    const chosen = this.#ownFolder ?? this.#otherFolder;
    if (chosen === undefined) return undefined;
    const name = this.#findSourceName();
    return name === "" || this.#isDocument(name) ? chosen : name;
  }

  #findSourceName(): string {
    const { vaultDb, datastoreGuid } = this.#datastore;
    const sql = "SELECT source_uri AS place FROM datastore WHERE guid = ?";
    return basename(vaultDb.get<{ place: string | null }>(sql, datastoreGuid)?.place ?? "");
  }

  #wantFilesOfEntries(origins: readonly Origin[]): void {
    const names = listFilesOfEntries(this.#datastore);
    // Those of older vaults may have come from any.
    const others = names.delete(null)
      ? origins.flatMap(({ manifest }) => namesInArchive(manifest.archive))
      : [];
    this.#known = new Set([...names, ...others].filter((name) => name !== null));
    this.#wanted = new Set(this.#known);
    this.#tellFolders = [...this.#known].some((name) => this.#isOwnFolder(name));
  }

  #take(origin: Origin, isNewest: boolean): Promise<void> {
    return origin.manifest.archive.directory && !this.#isFolderOneFile
      ? this.#takeFolder(origin, isNewest)
      : this.#takeFiles(origin, isNewest);
  }

  async #takeFiles(origin: Origin, isNewest: boolean): Promise<void> {
    const { sequence, manifest } = origin;
    if (isNewest) this.#isPartial = await this.#lacksFiles(origin);
    for (const path of namesInArchive(manifest.archive)) {
      const name = this.#recognise(path) ?? (isNewest ? path : undefined);
      if (name === undefined) continue;
      this.#wanted.delete(name);
      if (await this.#isThere(sequence, path)) this.#copies.push({ sequence, path, name });
      else this.#lost.add(name);
    }
  }

  /** Back to the last copy that accounts for all entries of its file. */
  async #findEarlier(origins: readonly Origin[], lost: readonly string[]): Promise<readonly KeptCopy[]> {
    const earlier: KeptCopy[] = [];
    const doubted = new Set(lost);
    for (const { sequence, manifest, isDamaged, keepsAll } of origins) {
      for (const path of namesInArchive(manifest.archive)) {
        const taken = this.#copies.find((copy) => copy.sequence === sequence && copy.path === path);
        const name = taken?.name ?? path;
        const isDoubted = doubted.has(name) && (taken !== undefined || (await this.#isThere(sequence, path)));
        if (isDoubted) doubted.delete(name);
        if (isDoubted && !taken) earlier.push({ sequence, path, name });
        if (isDamaged || keepsAll) doubted.add(name);
      }
    }
    return earlier;
  }

  async #lacksFiles(origin: Origin): Promise<boolean> {
    const { directory } = origin.manifest.archive;
    if (!directory) return false;
    const files = await listFilesInFolder(this.#datastore.datastoreDir, origin);
    return directory.isPartial === true || files.length < directory.fileCount;
  }

  #isThere(sequence: number, path: string): Promise<boolean> {
    return pathExists(join(eventDataDir(this.#datastore.datastoreDir, sequence), path));
  }

  /** Of an older one only what is wanted, with the pictures and the like that lie beside that. */
  async #takeFolder(origin: Origin, isNewest: boolean): Promise<void> {
    const { sequence, manifest } = origin;
    const { name: folder, fileCount, isPartial = false } = manifest.archive.directory!;
    const paths = await listFilesInFolder(this.#datastore.datastoreDir, origin);
    // Several if it may be any of them.
    const foreign = [...this.#known].filter((name) => isFromElsewhere(name, origin));
    if (foreign.length > 1) {
      // Files of the one would replace those of the other.
      for (const name of foreign) this.#lose(name);
      return;
    }
    const place = foreign[0]?.slice(0, -1) ?? this.#findPlace(origin, paths);
    if (place === undefined) {
      // Older copies may have earlier states of its files.
      this.#lose(folder);
      this.#isPartial = true;
      return;
    }
    const files = paths.map((path) => ({ path, name: posix.join(place, path) }));
    if (place === "") this.#ownFolder ??= folder;
    else this.#otherFolder ??= folder;
    const isWanted = foreign.length === 0 && this.#wantsFolder(folder, place);
    const isKnown = (name: string) => this.#found.has(name) || this.#lost.has(name);
    const found = files.filter(
      ({ name }) =>
        this.#wanted.delete(name) ||
        (this.#isDocument(name) && !isKnown(name) && (this.#findsForeign(name) || isWanted)),
    );
    for (const { name } of files) this.#found.add(name);
    if (isNewest && files.length > 0) this.#copies.push({ sequence, path: folder, name: place });
    else if (isNewest && fileCount > 0) this.#lose(foreign[0] ?? folder);
    else if (found.length > 0) {
      const others = files.filter(({ name }) => !this.#isDocument(name));
      for (const { path, name } of new Set([...found, ...others])) {
        this.#copies.push({ sequence, path: posix.join(folder, path), name });
      }
    }
    this.#isPartial ||= isPartial || files.length < fileCount;
  }

  #lose(name: string): void {
    this.#wanted.delete(name);
    this.#lost.add(name);
  }

  /** A copy of the whole source, as a repair leaves it, has them too. */
  #findsForeign(name: string): boolean {
    const folder = [...this.#wanted].find((each) => each.endsWith("/") && name.startsWith(each));
    if (folder !== undefined) this.#foundForeign.add(folder);
    return folder !== undefined;
  }

  #findPlace({ place, isFormer, isWhole, manifest }: Origin, paths: readonly string[]): string | undefined {
    const { name: folder } = manifest.archive.directory!;
    const isPiece = this.#importer?.isInParts === true && !isWhole;
    if (isFormer && isPiece) return this.#findPlaceByEntries(folder, paths);
    return this.#tellFolders ? place : this.#guessPlace([place, "", folder], paths);
  }

  /** By the ways to these files that entries tell. Nothing when it may be any of several. */
  #findPlaceByEntries(folder: string, paths: readonly string[]): string | undefined {
    const { vaultDb, datastoreGuid } = this.#datastore;
    const uids = vaultDb.all<{ uid: string }>(FIND_ENTRIES, datastoreGuid).map(({ uid }) => uid);
    const ways = Map.groupBy(new Set([...this.#known, ...uids]), (way) => posix.basename(way));
    const counts = new Map<string, number>();
    for (const path of paths) {
      for (const way of ways.get(posix.basename(path)) ?? []) {
        if (!`/${way}`.endsWith(`/${path}`)) continue;
        const place = way.slice(0, -path.length - 1);
        counts.set(place, (counts.get(place) ?? 0) + 1);
      }
    }
    const most = [...counts.values()].reduce((one, other) => Math.max(one, other), 0);
    const likely = [...counts.keys()].filter((place) => counts.get(place) === most);
    const named = likely.filter((place) => (posix.basename(place) || this.#findSourceName()) === folder);
    const [best, ...others] = likely.length > 1 ? named : likely;
    return others.length === 0 ? best : undefined;
  }

  /** Where entries tell their files, these may have kept the names that they had as parts of a larger folder. */
  #guessPlace(places: readonly string[], paths: readonly string[]): string {
    const counts = places.map((place) => {
      const count = paths.filter((path) => this.#known.has(posix.join(place, path))).length;
      return { place, count };
    });
    return counts.reduce((best, next) => (next.count > best.count ? next : best)).place;
  }

  /** Whether entries are still to be found that tell no more than their folder. */
  #wantsFolder(folder: string, place: string): boolean {
    if (place === "" && this.#wanted.delete(folder)) return true;
    const own = [...this.#wanted].filter((name) => this.#isOwnFolder(name));
    // It may have been renamed since. A folder in it has only some of its files.
    if (place === "") for (const name of own) this.#wanted.delete(name);
    return own.length > 0;
  }

  /** A mailbox, for example, is a file or a folder. */
  get #isFolderOneFile(): boolean {
    const { supportsDirectory, supportsMultipleFiles = false } = this.#importer ?? {};
    return supportsDirectory === "both" && !supportsMultipleFiles;
  }

  #isOwnFolder(name: string): boolean {
    return !name.endsWith("/") && !this.#isDocument(name);
  }

  #isDocument(name: string): boolean {
    const types = this.#importer?.supportedTypes ?? [];
    return types.some((type) => name.toLowerCase().endsWith(`.${type}`));
  }

  /** Of files that may be the same, none is taken for another one. */
  #recognise(archived: string): string | undefined {
    if (this.#known.has(archived)) return this.#wanted.has(archived) ? archived : undefined;
    const likely = [...this.#wanted].filter((name) => toLikelyName(name) === toLikelyName(archived));
    if (likely.length < 2) return likely[0];
    for (const name of likely) this.#lose(name);
    return undefined;
  }
}

export function findImporter({ vaultDb, datastoreGuid }: PrunedDatastore) {
  const datasource = vaultDb.get<{ name: string }>(
    "SELECT datasource.name FROM datastore JOIN datasource ON datasource._id = datasource WHERE guid = ?",
    datastoreGuid,
  );
  const id = DATASOURCE_ALIASES.get(datasource?.name ?? "");
  return IMPORTABLE_DATASOURCES.find((each) => each.id === id)?.importer;
}

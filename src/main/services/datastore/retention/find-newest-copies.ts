import { join, posix } from "node:path";
import { IMPORTABLE_DATASOURCES } from "../../../../../shared/datasources/datasources.ts";
import { eventDataDir } from "../../../features/import-v2/packages/event-folders.ts";
import { namesInArchive } from "../../../features/import-v2/packages/source-manifest.ts";
import { DATASOURCE_ALIASES } from "../../../features/import-v2/shared/datasource-aliases.ts";
import { toPlainName } from "../../../features/import-v2/shared/to-plain-name.ts";
import { pathExists } from "../../../libs/path-exists.ts";
import { listFilesOfEntries } from "./list-files-of-entries.ts";
import { listFilesInFolder, listOrigins, type Origin } from "./list-origins.ts";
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
  /** What the folder of the source is called, if it was chosen as one. */
  readonly folderName?: string;
  /** The files from which there are entries, but no copy that is as new as these. */
  readonly lost: readonly string[];
  /** Whether the folder of the source has lost some of its files, or never had them. */
  readonly isPartial: boolean;
  /** Whether the importer can do with some files of the source. */
  readonly isReadInParts: boolean;
}

/** As the archive has renamed it to keep it apart from another one. */
const TOLD_APART = /-[0-9a-f]{8}(?=(?:\.[^.]*)?$)/;

/** The same for files that may be one, although they are called a little differently. */
export const toLikelyName = (name: string): string => toPlainName(name).replace(TOLD_APART, "");

/**
 * Finds the newest copy of each file from which a datastore has entries, and all else that the newest import has left. No
 * file is taken from an older copy when a newer one of it is gone. Nothing when the newest import has left none at all. To
 * be called in a thread.
 */
export async function findNewestCopies(datastore: PrunedDatastore): Promise<NewestCopies | undefined> {
  const origins = await listOrigins(datastore);
  return origins.length > 0 ? pickNewestCopies(datastore, origins) : undefined;
}

/** The same when the copies that come into question are known. */
export const pickNewestCopies = (
  datastore: PrunedDatastore,
  origins: readonly Origin[],
): Promise<NewestCopies> => new CopySearch(datastore).search(origins);

class CopySearch {
  readonly #datastore: PrunedDatastore;
  readonly #copies: KeptCopy[] = [];
  readonly #lost: string[] = [];
  /** By which the entries tell their files. */
  #known: ReadonlySet<string> = new Set();
  /** Those of which no copy was found yet. */
  #wanted = new Set<string>();
  readonly #folders: { readonly name: string; readonly place: string }[] = [];
  #isPartial = false;

  constructor(datastore: PrunedDatastore) {
    this.#datastore = datastore;
  }

  async search([newest, ...older]: readonly Origin[]): Promise<NewestCopies> {
    const importer = findImporter(this.#datastore);
    // The others can't read together what several exports have brought.
    const others = importer?.isInParts ? older : [];
    if (others.length > 0) this.#wantFilesOfEntries(others);
    await this.#takeAll(newest!);
    const isDocument = (name: string) =>
      importer?.supportedTypes.some((type) => name.toLowerCase().endsWith(`.${type}`)) === true;
    for (const origin of others) {
      if (this.#wanted.size === 0 || this.#isPartial) break;
      if (origin.manifest.archive.directory) await this.#takeFromFolder(origin, isDocument);
      else await this.#takeFiles(origin, (name) => this.#recognise(name));
    }
    const isReadInParts = importer?.isInParts === true;
    const folder = this.#folders.find(({ place }) => place === "") ?? this.#folders[0];
    const lost = [...this.#lost, ...this.#wanted];
    return {
      eventSequence: newest!.sequence,
      copies: this.#copies,
      ...(folder && { folderName: folder.name }),
      lost,
      isPartial: this.#isPartial || (folder !== undefined && lost.length > 0),
      isReadInParts,
    };
  }

  #wantFilesOfEntries(origins: readonly Origin[]): void {
    const names = listFilesOfEntries(this.#datastore);
    // Those of older vaults may have come from any.
    const others = names.delete(null)
      ? origins.flatMap(({ manifest }) => namesInArchive(manifest.archive))
      : [];
    this.#known = new Set([...names, ...others].filter((name) => name !== null));
    this.#wanted = new Set(this.#known);
  }

  async #takeAll(newest: Origin): Promise<void> {
    const { directory } = newest.manifest.archive;
    if (!directory) {
      await this.#takeFiles(newest, (name) => this.#recognise(name) ?? name);
      return;
    }
    const { sequence, place } = newest;
    for (const name of await this.#openFolder(newest)) this.#wanted.delete(posix.join(place, name));
    this.#wanted.delete(directory.name);
    if (await pathExists(join(this.#dataDirOf(newest), directory.name))) {
      this.#copies.push({ sequence, path: directory.name, name: place });
    } else this.#lost.push(directory.name);
  }

  async #takeFiles(origin: Origin, nameOf: (archived: string) => string | undefined): Promise<void> {
    const { sequence, manifest } = origin;
    for (const path of namesInArchive(manifest.archive)) {
      const name = nameOf(path);
      if (name === undefined) continue;
      this.#wanted.delete(name);
      if (await pathExists(join(this.#dataDirOf(origin), path))) this.#copies.push({ sequence, path, name });
      else this.#lost.push(name);
    }
  }

  /** With the pictures and the like that lie beside the wanted documents. */
  async #takeFromFolder(origin: Origin, isDocument: (name: string) => boolean): Promise<void> {
    const { sequence, place, manifest } = origin;
    const folder = manifest.archive.directory!.name;
    const files = (await this.#openFolder(origin)).map((path) => ({ path, name: posix.join(place, path) }));
    // Entries of older vaults tell no more than the folder.
    const isWanted = this.#wanted.delete(folder);
    const found = files.filter(({ name }) => this.#wanted.delete(name) || (isWanted && isDocument(name)));
    if (found.length === 0) return;
    const beside = files.filter(({ name }) => !isDocument(name) && !found.some((file) => file.name === name));
    for (const { path, name } of [...found, ...beside]) {
      this.#copies.push({ sequence, path: posix.join(folder, path), name });
    }
  }

  async #openFolder(origin: Origin): Promise<readonly string[]> {
    const { isPartial = false, name, fileCount } = origin.manifest.archive.directory!;
    this.#folders.push({ name, place: origin.place });
    const files = await listFilesInFolder(this.#datastore.datastoreDir, origin);
    this.#isPartial ||= isPartial || files.length < fileCount;
    return files;
  }

  /** Of files that may be the same, none is taken for another one. */
  #recognise(archived: string): string | undefined {
    if (this.#known.has(archived)) return this.#wanted.has(archived) ? archived : undefined;
    const likely = [...this.#wanted].filter((name) => toLikelyName(name) === toLikelyName(archived));
    if (likely.length < 2) return likely[0];
    for (const name of likely) {
      this.#wanted.delete(name);
      this.#lost.push(name);
    }
    return undefined;
  }

  #dataDirOf({ sequence }: Origin): string {
    return eventDataDir(this.#datastore.datastoreDir, sequence);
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

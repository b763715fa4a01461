import { join } from "node:path";
import type { ImporterDescriptor } from "../../../../../shared/datasources/datasource-descriptor.ts";
import { IMPORTABLE_DATASOURCES } from "../../../../../shared/datasources/datasources.ts";
import { isSamePlace } from "../../../../../shared/datasources/is-same-place.ts";
import { eventDataDir } from "../../../features/import-v2/packages/event-folders.ts";
import { namesInArchive } from "../../../features/import-v2/packages/source-manifest.ts";
import { DATASOURCE_ALIASES } from "../../../features/import-v2/shared/datasource-aliases.ts";
import { pathExists } from "../../../libs/path-exists.ts";
import { countEntriesOfFiles } from "./count-entries-of-files.ts";
import { followImports, type ImportBehind } from "./list-imports-behind.ts";
import type { PrunedDatastore } from "./prune-link-inputs.ts";

/** A file, or a folder with all that it holds, as an import has kept it. */
export interface CountingCopy {
  /** The number of the import. */
  readonly sequence: number;
  /** Below the event's `data`, and as entries tell that they came from it. */
  readonly name: string;
  /** Whether it holds several files of the source. */
  readonly isFolder: boolean;
}

export interface CountingCopies {
  readonly newest: ImportBehind;
  /** The newest first. Several can have the same name. */
  readonly copies: readonly CountingCopy[];
  /** The newest import of which a copy should count, but is gone. Nothing when all are there. */
  readonly lastGone?: number;
  /** Files of which the copy is gone. */
  readonly lost: readonly LostCopy[];
}

export interface LostCopy {
  readonly name: string;
  readonly hasOlderCopy: boolean;
  /** Whether there is a newer one that may lack something. */
  readonly hasNewerCopy?: boolean;
}

type Importer = Pick<
  ImporterDescriptor,
  "guide" | "isInParts" | "supportsDirectory" | "supportsMultipleFiles"
>;

interface Kept extends ImportBehind {
  /** Those that are there. */
  readonly names: readonly string[];
}

/**
 * The one rule by which copies of a source count: what gives them out, reads them anew or clears others asks here. All of them
 * do, back to the last import that had all of the source, but for those that a newer one replaces. In doubt, both count.
 * Nothing for a source that was never imported. To be called in a thread.
 */
export async function findCountingCopies(datastore: PrunedDatastore): Promise<CountingCopies | undefined> {
  const importer = findImporter(datastore);
  const copies: CountingCopy[] = [];
  const newer: Kept[] = [];
  const gone: { readonly sequence: number; readonly name?: string }[] = [];
  let newest: ImportBehind | undefined;
  for await (const each of followImports(datastore)) {
    const { sequence, manifest } = each;
    newest ??= each;
    const isReplaced = (name?: string) => newer.some((other) => replaces(other, each, name, importer));
    if (!manifest && !each.isReplaced && !isReplaced()) gone.push({ sequence });
    const names: string[] = [];
    for (const name of manifest ? namesInArchive(manifest.archive) : []) {
      const path = join(eventDataDir(datastore.datastoreDir, sequence), name);
      const isThere = !each.isGivenUp && (await pathExists(path));
      if (isThere) names.push(name);
      if (isReplaced(name)) continue;
      if (isThere) copies.push({ sequence, name, isFolder: isFolderOfFiles(each, importer) });
      else gone.push({ sequence, name });
    }
    newer.push({ ...each, names });
    // Where its copy is gone, older ones are better than nothing.
    if (each.isWhole && gone.at(-1)?.sequence !== sequence) break;
  }
  if (!newest) return undefined;
  if (gone.length === 0) return { newest, copies, lost: [] };
  return { newest, copies, lastGone: gone[0]!.sequence, lost: listLost(datastore, newer, gone) };
}

/** Whether a newer copy that was read to its end has all that an older one has of a file, or of all its files. */
function replaces(
  newer: Kept,
  older: ImportBehind,
  name: string | undefined,
  importer: Importer | undefined,
): boolean {
  const isReadToEnd = !newer.isDamaged || (newer.leftOut !== undefined && newer.leftOut === older.leftOut);
  if (!isReadToEnd || newer.names.length === 0 || !importer) return false;
  const isOfPlace = isAtSamePlace(newer, older, importer);
  // A program's own database is copied whole each time, whatever the program has forgotten since.
  const isOfProgram = importer.guide.mainFile?.isInUse === true && newer.archive === undefined;
  if (isOfPlace && isOfProgram && newer.kept !== null) return true;
  const lacksNothing = newer.kept === "" || (newer.kept !== null && newer.kept === older.kept);
  if (!lacksNothing) return false;
  if (!importer.isInParts) return true;
  return isFolderOfFiles(older, importer) ? isOfPlace : name !== undefined && newer.names.includes(name);
}

const isAtSamePlace = (one: ImportBehind, other: ImportBehind, importer: Importer): boolean =>
  one.place !== undefined && other.place !== undefined && isSamePlace(one.place, other.place, importer);

/** A mailbox, for example, is one file also where it is a folder. */
const isFolderOfFiles = (
  { manifest }: ImportBehind,
  { supportsDirectory, supportsMultipleFiles }: Partial<Importer> = {},
): boolean =>
  manifest?.archive.directory !== undefined &&
  (supportsDirectory !== "both" || supportsMultipleFiles === true);

/** Of what was given up, nobody but the entries knows the name. */
function listLost(
  datastore: PrunedDatastore,
  kept: readonly Kept[],
  gone: readonly { readonly sequence: number; readonly name?: string }[],
): readonly LostCopy[] {
  const nameless = Math.max(...gone.map(({ sequence, name }) => (name === undefined ? sequence : 0)));
  const named = gone.flatMap(({ name }) => name ?? []);
  const ofEntries = nameless > 0 ? [...countEntriesOfFiles(datastore).keys()] : [];
  const names = [...named, ...ofEntries].filter((name) => name !== null);
  return [...new Set(names)].flatMap((name) => {
    const last = Math.max(nameless, ...gone.map((each) => (each.name === name ? each.sequence : 0)));
    const copies = kept.filter((copy) => copy.names.includes(name));
    const newer = copies.filter(({ sequence }) => sequence > last);
    if (newer.some((copy) => copy.kept === "" && !copy.isDamaged)) return [];
    return [{ name, hasOlderCopy: copies.length > 0, ...(newer.length > 0 && { hasNewerCopy: true }) }];
  });
}

export function findImporter({ vaultDb, datastoreGuid }: Pick<PrunedDatastore, "vaultDb" | "datastoreGuid">) {
  const datasource = vaultDb.get<{ name: string }>(
    "SELECT datasource.name FROM datastore JOIN datasource ON datasource._id = datasource WHERE guid = ?",
    datastoreGuid,
  );
  const id = DATASOURCE_ALIASES.get(datasource?.name ?? "");
  return IMPORTABLE_DATASOURCES.find((each) => each.id === id)?.importer;
}

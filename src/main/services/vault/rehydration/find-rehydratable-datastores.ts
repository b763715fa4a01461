import { lstat } from "node:fs/promises";
import { join, resolve } from "node:path";
import { listFolder } from "../../../features/import-v2/packages/event-folders.ts";
import { isInside } from "../../../filesystem/guards/is-inside.ts";
import { hasErrorCode } from "../../../libs/has-error-code.ts";
import { REWIND_PACKAGE, readMetadataSafe } from "../manifest/derive-vault-manifest.ts";
import { EVENT_SEQUENCE_PATTERN, type EventPackageMetadata } from "../manifest/event-package-metadata.ts";
import { VAULT_DATA_ENTRIES } from "../vault-data-folder.ts";

/** A datastore that can be rebuilt, with what the newest of its event packages tells of it. */
export interface RehydratableDatastore {
  readonly guid: string;
  readonly datasourceName: string;
  readonly csvPath: string;
  readonly latestSequence: number;
  readonly metadata: EventPackageMetadata;
}

export interface DescribedPackage {
  readonly folder: string;
  readonly csvPath: string;
  readonly sequence: number;
  readonly metadata: EventPackageMetadata;
}

const DEFAULT_BLOCKS_FILE = "blocks.csv";

/** Links are passed over, and whatever leads out of its folder. */
export async function findRehydratableDatastores(dataFolder: string): Promise<RehydratableDatastore[]> {
  const folder = join(dataFolder, VAULT_DATA_ENTRIES.datastores);
  const found: RehydratableDatastore[] = [];
  for (const guid of await listFolder(folder)) {
    const datastoreFolder = join(folder, guid);
    if (!(await isFolder(datastoreFolder))) continue;
    const datastore = await findNewestPackage(datastoreFolder);
    if (datastore) found.push({ guid, ...datastore });
  }
  return found;
}

/** Those that have a description and blocks, the newest first. */
export async function* listDescribedPackages(datastoreFolder: string): AsyncGenerator<DescribedPackage> {
  const folder = join(datastoreFolder, "events");
  // A folder with more than a number in its name was left by a crash in the middle of a change.
  const sequences = (await listFolder(folder))
    .filter((name) => EVENT_SEQUENCE_PATTERN.test(name))
    .sort((one, other) => Number(other) - Number(one));
  for (const name of sequences) {
    const event = await readPackage(join(folder, name), Number(name));
    if (event) yield event;
  }
}

async function findNewestPackage(
  datastoreFolder: string,
): Promise<Omit<RehydratableDatastore, "guid"> | undefined> {
  let newest: DescribedPackage | undefined;
  for await (const event of listDescribedPackages(datastoreFolder)) {
    newest ??= event;
    // Every rewind is packaged under the same name, whatever its datastore's data comes from.
    if (event.metadata.datasourceName === REWIND_PACKAGE) continue;
    return describe(newest, event.metadata.datasourceName);
  }
  return newest && describe(newest, newest.metadata.datasourceName);
}

function describe({ csvPath, sequence, metadata }: DescribedPackage, datasourceName: string) {
  return { datasourceName, csvPath, latestSequence: sequence, metadata };
}

async function readPackage(folder: string, sequence: number): Promise<DescribedPackage | undefined> {
  if (!(await isFolder(folder))) return undefined;
  const metadata = await readMetadataSafe(join(folder, "metadata.json"));
  if (!metadata) return undefined;
  const csvPath = resolve(folder, metadata.files?.blocks ?? DEFAULT_BLOCKS_FILE);
  const isOwn = csvPath !== folder && isInside(folder, csvPath);
  if (!isOwn || !(await examine(csvPath))?.isFile()) return undefined;
  return { folder, csvPath, sequence, metadata };
}

async function isFolder(path: string): Promise<boolean> {
  return (await examine(path))?.isDirectory() ?? false;
}

/** Does not follow a link. What has vanished since its folder was listed is nothing. */
async function examine(path: string) {
  try {
    return await lstat(path);
  } catch (error) {
    if (hasErrorCode(error, "ENOENT", "ENOTDIR")) return undefined;
    throw error;
  }
}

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
  for await (const event of listDescriptions(datastoreFolder)) {
    const csvPath = await findBlocks(event);
    if (csvPath !== undefined) yield { ...event, csvPath };
  }
}

async function* listDescriptions(datastoreFolder: string): AsyncGenerator<Omit<DescribedPackage, "csvPath">> {
  const parent = join(datastoreFolder, "events");
  // A folder with more than a number in its name was left by a crash in the middle of a change.
  const sequences = (await listFolder(parent))
    .filter((name) => EVENT_SEQUENCE_PATTERN.test(name))
    .sort((one, other) => Number(other) - Number(one));
  for (const name of sequences) {
    const folder = join(parent, name);
    const metadata = (await isFolder(folder)) && (await readMetadataSafe(join(folder, "metadata.json")));
    if (metadata) yield { folder, sequence: Number(name), metadata };
  }
}

async function findNewestPackage(
  datastoreFolder: string,
): Promise<Omit<RehydratableDatastore, "guid"> | undefined> {
  let newest: DescribedPackage | undefined;
  for await (const event of listDescribedPackages(datastoreFolder)) {
    newest = event;
    break;
  }
  if (!newest) return undefined;
  // Every rewind is packaged under the same name, whatever its datastore's data comes from. The imports before it may have
  // no blocks any more, since space was freed.
  for await (const { metadata } of listDescriptions(datastoreFolder)) {
    if (metadata.datasourceName !== REWIND_PACKAGE) return describe(newest, metadata.datasourceName);
  }
  return describe(newest, newest.metadata.datasourceName);
}

function describe({ csvPath, sequence, metadata }: DescribedPackage, datasourceName: string) {
  return { datasourceName, csvPath, latestSequence: sequence, metadata };
}

async function findBlocks({
  folder,
  metadata,
}: Omit<DescribedPackage, "csvPath">): Promise<string | undefined> {
  const csvPath = resolve(folder, metadata.files?.blocks ?? DEFAULT_BLOCKS_FILE);
  const isOwn = csvPath !== folder && isInside(folder, csvPath);
  return isOwn && (await examine(csvPath))?.isFile() ? csvPath : undefined;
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

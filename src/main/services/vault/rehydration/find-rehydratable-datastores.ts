import { lstat, readdir } from "node:fs/promises";
import { join, resolve } from "node:path";
import { isInside } from "../../../filesystem/guards/is-inside.ts";
import { hasErrorCode } from "../../../libs/has-error-code.ts";
import { REWIND_PACKAGE, readMetadataSafe } from "../manifest/derive-vault-manifest.ts";
import { EVENT_SEQUENCE_PATTERN, type EventPackageMetadata } from "../manifest/event-package-metadata.ts";
import { VAULT_DATA_ENTRIES } from "../vault-data-folder.ts";

/** A datastore that can be rebuilt, from the newest of its event packages that is whole. */
export interface RehydratableDatastore {
  readonly guid: string;
  readonly datasourceName: string;
  readonly csvPath: string;
  readonly latestSequence: number;
  readonly metadata: EventPackageMetadata;
}

interface WholePackage {
  readonly csvPath: string;
  readonly sequence: number;
  readonly metadata: EventPackageMetadata;
}

const DEFAULT_BLOCKS_FILE = "blocks.csv";

/** Links are passed over, and whatever leads out of its folder. */
export async function findRehydratableDatastores(dataFolder: string): Promise<RehydratableDatastore[]> {
  const folder = join(dataFolder, VAULT_DATA_ENTRIES.datastores);
  const found: RehydratableDatastore[] = [];
  for (const guid of await readdir(folder).catch(() => [])) {
    const datastoreFolder = join(folder, guid);
    if (!(await isFolder(datastoreFolder))) continue;
    const datastore = await findNewestPackage(join(datastoreFolder, "events"));
    if (datastore) found.push({ guid, ...datastore });
  }
  return found;
}

async function findNewestPackage(
  eventsFolder: string,
): Promise<Omit<RehydratableDatastore, "guid"> | undefined> {
  // A folder with more than a number in its name was left by a crash in the middle of a change.
  const sequences = (await readdir(eventsFolder).catch(() => []))
    .filter((name) => EVENT_SEQUENCE_PATTERN.test(name))
    .sort((one, other) => Number(other) - Number(one));
  let newest: WholePackage | undefined;
  for (const name of sequences) {
    const event = await readPackage(join(eventsFolder, name), Number(name));
    newest ??= event;
    // Every rewind is packaged under the same name, whatever its datastore's data comes from.
    if (!newest || !event || event.metadata.datasourceName === REWIND_PACKAGE) continue;
    return describe(newest, event.metadata.datasourceName);
  }
  return newest && describe(newest, newest.metadata.datasourceName);
}

function describe({ csvPath, sequence, metadata }: WholePackage, datasourceName: string) {
  return { datasourceName, csvPath, latestSequence: sequence, metadata };
}

async function readPackage(folder: string, sequence: number): Promise<WholePackage | undefined> {
  if (!(await isFolder(folder))) return undefined;
  const metadata = await readMetadataSafe(join(folder, "metadata.json"));
  if (!metadata) return undefined;
  const csvPath = resolve(folder, metadata.files?.blocks ?? DEFAULT_BLOCKS_FILE);
  const isOwn = csvPath !== folder && isInside(folder, csvPath);
  if (!isOwn || !(await examine(csvPath))?.isFile()) return undefined;
  return { csvPath, sequence, metadata };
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

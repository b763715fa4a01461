import { stat } from "node:fs/promises";
import { basename, parse } from "node:path";
import { countFiles } from "../../../features/import-v2/packages/count-files.ts";
import { eventDataDir } from "../../../features/import-v2/packages/event-folders.ts";
import type { SourceManifest } from "../../../features/import-v2/packages/source-manifest.ts";
import { ownNamesOf } from "../../../features/import-v2/shared/source-files/file-matches.ts";
import { readNotedFiles } from "../../../features/import-v2/shared/source-files/noted-files.ts";
import { countEntriesOfFiles } from "../../datastore/retention/count-entries-of-files.ts";
import { type CountingCopies, findCountingCopies } from "../../datastore/retention/find-counting-copies.ts";
import { readKeptManifest } from "../../datastore/retention/list-imports-behind.ts";
import type { PrunedDatastore } from "../../datastore/retention/prune-link-inputs.ts";
import { PACKAGE_SIDECAR_FILENAME } from "../packaging/package-sidecar.ts";
import { safeFileName } from "../packaging/safe-file-name.ts";
import { UniqueFileNames } from "../packaging/unique-file-names.ts";
import { joinArchived } from "./join-archived.ts";

type Archive = SourceManifest["archive"];

/** What a datastore was imported from, as far as its vault has kept it. */
export interface SourceFiles {
  /** In what form the newest of them came. */
  readonly type: Archive["type"];
  readonly files: readonly SourceFile[];
  readonly lost: readonly LostFile[];
  /** What is wrong with one of the copies. */
  readonly damage?: string;
}

/** A file, or a folder such as a mailbox. */
export interface SourceFile {
  /** Where its copy lies. */
  readonly path: string;
  /** What it was called when it was chosen. No other has the same name. */
  readonly name: string;
  readonly sizeBytes: number;
}

/** One of which a copy is gone that newer ones don’t replace. */
export interface LostFile {
  readonly name: string;
  /** Those that came from it. 0 when they don't tell. */
  readonly entryCount: number;
  readonly hasOlderCopy: boolean;
  /** Whether there is a newer one that may lack something. */
  readonly hasNewerCopy?: boolean;
}

/** Importers read archives from a folder that is called like them. */
const ARCHIVE_ENDING = /\.zip$/i;
const NAMELESS = "source";
const FIND_DATASTORE = "SELECT _id AS id FROM datastore WHERE guid = ?";

/** To be called in a thread. Nothing when no copy is left. */
export async function findSourceFiles(datastore: PrunedDatastore): Promise<SourceFiles | undefined> {
  const counting = await findCountingCopies(datastore);
  if (!counting) return undefined;
  const { copies, lost } = counting;
  const nameOf = createNaming(
    datastore,
    [...copies, ...lost].map(({ name }) => name),
  );
  const names = new UniqueFileNames();
  names.take(PACKAGE_SIDECAR_FILENAME);
  const files: SourceFile[] = [];
  let type: Archive["type"] | undefined;
  let damage: string | undefined;
  for (const { sequence, name } of copies) {
    const path = joinArchived(eventDataDir(datastore.datastoreDir, sequence), name);
    const { archive } = (await readKeptManifest(datastore.datastoreDir, sequence))!;
    const ownName = archive.directory ? nameOf(name).replace(ARCHIVE_ENDING, "") : nameOf(name);
    files.push({ path, name: names.take(ownName), sizeBytes: declaredSizeOf(name, archive) });
    damage ??= await findDamage(path, name, archive);
    type ??= archive.type;
  }
  if (!type) return undefined;
  return {
    type,
    files,
    lost: listLost(datastore, lost).map((file) => ({ ...file, name: nameOf(file.name) })),
    ...(damage && { damage }),
  };
}

/** The archive tells files of one name apart by a mark, of which nobody knows. */
function createNaming({ vaultDb, datastoreGuid }: PrunedDatastore, names: readonly string[]) {
  const datastore = vaultDb.get<{ id: number }>(FIND_DATASTORE, datastoreGuid);
  const noted = new Map(
    (datastore ? readNotedFiles(vaultDb, datastore.id) : []).map(({ name, path }) => [name, path]),
  );
  const withoutMark = (name: string) => ownNamesOf({ name }).at(-1)!;
  return (name: string): string => {
    const path = noted.get(name);
    // Without a namesake, what looks like a mark is a part of the name: "Mails-20240501.mbox".
    const isMarked = names.some((other) => other !== name && withoutMark(other) === withoutMark(name));
    const { name: stem, ext } = parse(path ? basename(path) : isMarked ? withoutMark(name) : basename(name));
    return safeFileName(stem, ext) || NAMELESS;
  };
}

const declaredSizeOf = (name: string, { file, files = [], totalSizeBytes }: Archive): number =>
  [...files, ...(file ? [file] : [])].find((each) => each.name === name)?.sizeBytes ?? totalSizeBytes;

async function findDamage(path: string, name: string, archive: Archive): Promise<string | undefined> {
  if (archive.directory) {
    const { fileCount } = archive.directory;
    const count = await countFiles(path);
    if (count >= fileCount) return undefined;
    return `Archive folder '${name}' is incomplete: manifest declares ${fileCount} files, actual are ${count}.`;
  }
  const declared = declaredSizeOf(name, archive);
  const { size } = await stat(path);
  if (size === declared) return undefined;
  return `Archive file '${name}' size mismatch: manifest declares ${declared} bytes, actual is ${size} bytes.`;
}

/** Without those of which the vault has no entry any more. */
function listLost(datastore: PrunedDatastore, lost: CountingCopies["lost"]): LostFile[] {
  if (lost.length === 0) return [];
  const counts = countEntriesOfFiles(datastore);
  return lost
    .map((file) => ({ ...file, entryCount: counts.get(file.name) ?? 0 }))
    .filter(({ entryCount }) => entryCount > 0 || counts.has(null));
}

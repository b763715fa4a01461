import { basename } from "node:path";
import { streamingFileHash } from "../../features/import-v2/shared/streaming-file-hash.ts";
import type { FindingResolution, SourceToResolve } from "./scan/discovery-scan-run.ts";
import type { ImportedFolder, KeptFile, SourceProvenance } from "./store/discovery-rows.ts";
import type { ImportedFiles } from "./store/imported-files.ts";

/** What one vault knows of a file and of its content. */
export interface ResolveDeps {
  readonly importedFiles: ImportedFiles;
  getProvenanceByPath(sourcePath: string): Promise<SourceProvenance | null>;
  getImportedProvenanceByHash(contentSha256: string): Promise<readonly SourceProvenance[]>;
  findDatastoreBySourceUri(
    datasource: string,
    sourcePath: string,
  ): Promise<{ readonly guid: string; readonly name: string } | null>;
  /** Whether it is in use, or its first import still runs. */
  isDatastoreAlive(guid: string): Promise<boolean>;
  /** Of a datastore that was made of a folder. */
  readImportedFolder(guid: string): Promise<ImportedFolder>;
  /** What the vault has copied of the files of a datastore. */
  readKeptFiles(guid: string): Promise<readonly KeptFile[]>;
}

interface Holder {
  readonly guid: string;
  readonly name?: string;
  /** Whether the file is as it was at its last import, as far as that is known. */
  readonly isCurrent: boolean;
}

/** Whether a file is new to the vault, and if not, which datastore it belongs to. */
export async function resolveFindingTarget(
  source: SourceToResolve,
  deps: ResolveDeps,
): Promise<FindingResolution> {
  const { sourcePath, contentSha256, datasource, confidence } = source;
  const copies = deps.importedFiles.findByChecksum(datasource, contentSha256);
  const holder = await findHolder(source, deps);
  if (holder) {
    const { guid, name, isCurrent } = holder;
    // The same may have come from another file since.
    const isImported = isCurrent || copies.some(({ datastoreGuid }) => datastoreGuid === guid);
    return {
      state: isImported ? "unchanged" : "update",
      matchMethod: "path",
      confidence,
      targetDatastoreGuid: guid,
      ...(name !== undefined && { targetDatastoreName: name }),
    };
  }

  const others = (await deps.getImportedProvenanceByHash(contentSha256)).filter(
    (row) => row.sourcePath !== sourcePath,
  );
  const earlier = deps.importedFiles.findByEarlierChecksum(datasource, contentSha256);
  const guids = new Set([...copies, ...earlier, ...others].map(({ datastoreGuid }) => datastoreGuid));
  const holders: string[] = [];
  for (const guid of guids) if (guid && (await deps.isDatastoreAlive(guid))) holders.push(guid);
  const [first] = holders;
  if (!first) return (await findKeeper(source, deps)) ?? { state: "new", matchMethod: "none", confidence };
  const choice = { state: "choose", matchMethod: "hash", confidence } as const;
  return holders.length === 1 ? { ...choice, targetDatastoreGuid: first } : choice;
}

/** The datastore that was made from the file at this path, or has been updated from it. */
async function findHolder(source: SourceToResolve, deps: ResolveDeps): Promise<Holder | undefined> {
  const { sourcePath, contentSha256, datasource } = source;
  for (const file of deps.importedFiles.findByPath(datasource, sourcePath)) {
    const { datastoreGuid: guid, datastoreName: name, checksum } = file;
    if (await deps.isDatastoreAlive(guid)) return { guid, name, isCurrent: checksum === contentSha256 };
  }
  const found = await deps.findDatastoreBySourceUri(datasource, sourcePath);
  const datastore = found && (await deps.isDatastoreAlive(found.guid)) ? found : undefined;
  const { datastoreGuid, importedSha256 } = (await deps.getProvenanceByPath(sourcePath)) ?? {};
  // That of a datastore which is gone says nothing about another one.
  const isImported = datastoreGuid && (await deps.isDatastoreAlive(datastoreGuid));
  const isCurrent = !isImported || !importedSha256 || importedSha256 === contentSha256;
  if (datastore) return { guid: datastore.guid, name: datastore.name, isCurrent };
  return isImported ? { guid: datastoreGuid, isCurrent } : findHolderOfFolder(source, deps);
}

/** Nobody has noted the content of each file in a chosen folder. */
async function findHolderOfFolder(
  { sourcePath, datasource, modifiedAt }: SourceToResolve,
  deps: ResolveDeps,
): Promise<Holder | undefined> {
  const folder = deps.importedFiles.findFolder(datasource, sourcePath);
  if (!folder || !(await deps.isDatastoreAlive(folder.guid))) return undefined;
  const { fileNames, importedAt } = await deps.readImportedFolder(folder.guid);
  // Earlier versions noted only the folder's name.
  const isKnown = [basename(folder.place), basename(sourcePath)].some((name) => fileNames.has(name));
  return isKnown ? { guid: folder.guid, name: folder.name, isCurrent: modifiedAt <= importedAt } : undefined;
}

/** Where nobody has noted from which files a datastore was made, its copies of them tell. */
async function findKeeper(
  { datasource, contentSha256, sizeBytes, confidence }: SourceToResolve,
  deps: ResolveDeps,
): Promise<FindingResolution | undefined> {
  for (const { guid, name } of deps.importedFiles.listHalfKnown(datasource)) {
    if (!(await deps.isDatastoreAlive(guid))) continue;
    for (const file of await deps.readKeptFiles(guid)) {
      if (file.sizeBytes !== sizeBytes || (await hashOf(file)) !== contentSha256) continue;
      const target = { targetDatastoreGuid: guid, targetDatastoreName: name };
      return { state: "unchanged", matchMethod: "hash", confidence, ...target };
    }
  }
  return undefined;
}

/** Nothing when it has been cleared meanwhile. */
const hashOf = ({ path }: KeptFile): Promise<string | undefined> =>
  streamingFileHash(path).then(
    ({ sha256 }) => sha256,
    () => undefined,
  );

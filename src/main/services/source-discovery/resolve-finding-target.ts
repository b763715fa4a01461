import type { FindingResolution, SourceToResolve } from "./scan/discovery-scan-run.ts";
import type { SourceProvenance } from "./store/discovery-rows.ts";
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
}

interface Holder {
  readonly guid: string;
  readonly name?: string;
  /** The content with which the file was imported last, if that is known. */
  readonly importedSha256?: string | null;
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
    const { guid, name, importedSha256 } = holder;
    // It may be an older export of a source that was updated from another file since.
    const isImported =
      !importedSha256 ||
      importedSha256 === contentSha256 ||
      copies.some(({ datastoreGuid }) => datastoreGuid === guid);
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
  const guids = new Set([...copies, ...others].map(({ datastoreGuid }) => datastoreGuid));
  const holders: string[] = [];
  for (const guid of guids) if (guid && (await deps.isDatastoreAlive(guid))) holders.push(guid);
  const [first] = holders;
  if (!first) return { state: "new", matchMethod: "none", confidence };
  const choice = { state: "choose", matchMethod: "hash", confidence } as const;
  return holders.length === 1 ? { ...choice, targetDatastoreGuid: first } : choice;
}

/** The datastore that was made from the file at this path, or has been updated from it. */
async function findHolder(
  { sourcePath, datasource }: SourceToResolve,
  deps: ResolveDeps,
): Promise<Holder | undefined> {
  for (const file of deps.importedFiles.findByPath(datasource, sourcePath)) {
    const { datastoreGuid: guid, datastoreName: name, checksum: importedSha256 } = file;
    if (await deps.isDatastoreAlive(guid)) return { guid, name, importedSha256 };
  }
  const found = await deps.findDatastoreBySourceUri(datasource, sourcePath);
  const datastore = found && (await deps.isDatastoreAlive(found.guid)) ? found : undefined;
  const { datastoreGuid, importedSha256 } = (await deps.getProvenanceByPath(sourcePath)) ?? {};
  // That of a datastore which is gone says nothing about another one.
  const isImported = datastoreGuid && (await deps.isDatastoreAlive(datastoreGuid));
  if (!datastore) return isImported ? { guid: datastoreGuid, importedSha256 } : undefined;
  return { guid: datastore.guid, name: datastore.name, ...(isImported && { importedSha256 }) };
}

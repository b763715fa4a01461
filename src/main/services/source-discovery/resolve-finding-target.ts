import type { FindingResolution, SourceToResolve } from "./scan/discovery-scan-run.ts";
import type { SourceProvenance } from "./store/discovery-rows.ts";

/** What one vault knows of a file and of its content. */
export interface ResolveDeps {
  getProvenanceByPath(sourcePath: string): Promise<SourceProvenance | null>;
  getImportedProvenanceByHash(contentSha256: string): Promise<readonly SourceProvenance[]>;
  findDatastoreBySourceUri(
    datasource: string,
    sourcePath: string,
  ): Promise<{ readonly guid: string; readonly name: string } | null>;
  /** Whether it is in use, or its first import still runs. */
  isDatastoreAlive(guid: string): Promise<boolean>;
}

/** Whether a file is new to the vault, and if not, which datastore it belongs to. */
export async function resolveFindingTarget(
  { sourcePath, contentSha256, datasource, confidence }: SourceToResolve,
  deps: ResolveDeps,
): Promise<FindingResolution> {
  const isAlive = (guid: string | null | undefined) => Boolean(guid) && deps.isDatastoreAlive(guid!);
  const provenance = await deps.getProvenanceByPath(sourcePath);
  const found = await deps.findDatastoreBySourceUri(datasource, sourcePath);
  const datastore = (await isAlive(found?.guid)) ? found : null;
  const importedInto = (await isAlive(provenance?.datastoreGuid)) ? provenance?.datastoreGuid : null;
  const guid = datastore?.guid ?? importedInto;
  if (guid) {
    // That of a datastore which is gone says nothing about another one.
    const importedSha256 = importedInto && provenance?.importedSha256;
    return {
      state: importedSha256 && importedSha256 !== contentSha256 ? "update" : "unchanged",
      matchMethod: "path",
      confidence,
      targetDatastoreGuid: guid,
      ...(datastore && { targetDatastoreName: datastore.name }),
    };
  }

  const holders: string[] = [];
  for (const row of await deps.getImportedProvenanceByHash(contentSha256)) {
    if (row.sourcePath !== sourcePath && (await isAlive(row.datastoreGuid))) holders.push(row.datastoreGuid!);
  }
  const [holder] = holders;
  if (!holder) return { state: "new", matchMethod: "none", confidence };
  const choice = { state: "choose", matchMethod: "hash", confidence } as const;
  return holders.length === 1 ? { ...choice, targetDatastoreGuid: holder } : choice;
}

import { readdir } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { mapConcurrently } from "../../../libs/map-concurrently.ts";
import type { FileIdentity } from "../../inbox/ledger/candidate-ledger.ts";
import { identifyFile } from "../../inbox/ledger/identify-file.ts";
import type { SourceNote } from "../manifest/source-notes.ts";

/** A file in the vault's inbox, with the source that it has become. */
export interface ImportedFile extends FileIdentity {
  readonly datastoreGuid: string;
}

const LOOKED_AT_AT_ONCE = 32;

const ADD = `
  INSERT INTO inbox_candidate (content_sha256, artifact_path, size_bytes, mtime_ms, status, datastore_guid, first_seen_ms,
    last_seen_ms, imported_at_ms)
  SELECT '', @artifactPath, @sizeBytes, @mtimeMs, 'imported', @datastoreGuid, @now, @now, @now
  WHERE NOT EXISTS (
    SELECT 1 FROM inbox_candidate
    WHERE artifact_path = @artifactPath AND size_bytes = @sizeBytes AND mtime_ms = @mtimeMs)`;

/**
 * For a vault whose old database can't tell what the inbox has imported: the files there that one of these sources names,
 * unless they are younger than that.
 */
export async function listImportedFiles(
  inboxFolder: string,
  sources: readonly SourceNote[],
): Promise<ImportedFile[]> {
  const byPath = new Map(sources.map((source) => [source.sourceUri, source]));
  // The vault may have been moved since, and its inbox with it.
  const byPlace = new Map(sources.map((source) => [placeOf(source.sourceUri ?? ""), source]));
  const names = await readdir(inboxFolder).catch(() => []);
  const files = await mapConcurrently(names, LOOKED_AT_AT_ONCE, async (name) => {
    const path = join(inboxFolder, name);
    const source = byPath.get(path) ?? byPlace.get(placeOf(path));
    const file = source && (await identifyFile(path).catch(() => undefined));
    return file && file.mtimeMs <= source.ctime ? { ...file, datastoreGuid: source.guid } : undefined;
  });
  return files.filter((file) => file !== undefined);
}

const placeOf = (path: string): string => join(basename(dirname(path)), basename(path));

/** So that the inbox does not import them again. */
export function addImportedFiles(
  vault: QueryConnection,
  files: readonly ImportedFile[],
  now = Date.now(),
): void {
  for (const file of files) vault.run(ADD, { ...file, now });
}

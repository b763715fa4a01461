/*
 * Decides from the vault and the imported files whether a new source starts closed. The checks run
 * from cheap to costly: the form, then one query for the kind, then the files themselves. A file
 * counts only if its size and then its hash match an import whose source is gone.
 */
import { realpathSync, statSync } from "node:fs";
import type { ImportInput } from "../../../../../shared/imports/import-input.ts";
import type { WorkerDbClient } from "../../../database/worker/worker-db-client.ts";
import { hashFile } from "../../../services/inbox/pipeline/hash-file.ts";
import { findArchive } from "../archives/find-archive.ts";
import { sourcePathsOf } from "../orchestration/import-source.ts";

const HAS_CLOSED = `
  SELECT 1 FROM datastore JOIN datasource ON datasource._id = datastore.datasource
  WHERE datasource.name = ? AND datastore.ai_access = 'denied' LIMIT 1`;

/**
 * A datastore whose row is missing counts as deleted too.
 */
const LIST_DELETED = `
  SELECT content_sha256 AS hash FROM inbox_candidate
  WHERE size_bytes = ? AND status = 'imported' AND NOT EXISTS (
    SELECT 1 FROM datastore WHERE guid = datastore_guid AND status NOT IN ('deleted', 'deleting'))`;

/**
 * Whether the assistant can't read a new source until a person allows it. Names and places tell nothing, as browsers call
 * the next export "clinic (1).mbox".
 */
export function beginsClosed(vault: WorkerDbClient, datasourceName: string, input: ImportInput): boolean {
  if (input.isFromForm) return false;
  if (vault.executeSync(HAS_CLOSED, [datasourceName]).rows.length > 0) return true;
  const original = input.metadata?.originalSourceUri;
  const paths = [...sourcePathsOf(input.source), ...(original ? [original] : [])];
  // For a path that belongs to an archive, the zip file is compared in its place.
  return paths.some((path) => isOfDeletedSource(vault, findArchive(path)?.zipPath ?? path));
}

function isOfDeletedSource(vault: WorkerDbClient, path: string): boolean {
  // A path that doesn't exist gives undefined instead of an error, and like a folder it matches
  // nothing.
  const file = statSync(path, { throwIfNoEntry: false });
  if (!file?.isFile()) return false;
  const hashes = vault.executeSync(LIST_DELETED, [file.size]).rows.map(({ hash }) => hash);
  // The file is read for its hash only if some row has its size.
  return hashes.length > 0 && hashes.includes(hashFile(realpathSync(path)).contentSha256);
}

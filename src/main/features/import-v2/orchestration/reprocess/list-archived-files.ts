import type { QueryConnection } from "../../../../database/connection/query-connection.ts";
import { hasOutgrownArchive } from "../../packages/owed-package.ts";
import { namesInArchive } from "../../packages/source-manifest.ts";
import { resolveReprocessSource } from "./resolve-reprocess-source.ts";

export interface ArchivedDatastore {
  readonly id: number;
  readonly guid: string;
  /** The vault's data folder. */
  readonly vaultPath: string;
}

/** From which files the datastore was last imported; nothing when no copy of these tells it. */
export async function listArchivedFiles(
  vault: QueryConnection,
  { id, guid, vaultPath }: ArchivedDatastore,
): Promise<readonly string[] | undefined> {
  if (hasOutgrownArchive(vault, id)) return undefined;
  const resolution = await resolveReprocessSource(vault, vaultPath, guid);
  const manifest = resolution.ok ? resolution.source.manifest : resolution.error.manifest;
  const names = manifest && namesInArchive(manifest.archive);
  return names?.length ? names : undefined;
}

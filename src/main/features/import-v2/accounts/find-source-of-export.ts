import { z } from "zod";
import type { ExportOwner, KnownSource } from "../../../../../shared/imports/recognition.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { openUserVault } from "../../../database/vault/open-user-vault.ts";
import { DATASTORES_OPEN_TO_AI } from "../../../database/vault/schema/open-to-ai.ts";
import { getExportFileThreads } from "../archives/export-file-threads.ts";

const RequestSchema = z.object({ vaultId: z.string(), path: z.string().min(1), kind: z.string() });
export type OwnerRequest = z.infer<typeof RequestSchema>;

/** For the window. */
export async function findSourceOfExport(request: unknown): Promise<ExportOwner> {
  const { vaultId, ...place } = RequestSchema.parse(request);
  const account = await getExportFileThreads().run("readAccount", place);
  if (account === null) return { account, source: null };
  const [only, ...others] = findSourcesOfAccount((await openUserVault(vaultId)).connect(), account);
  return { account, source: others.length === 0 && only ? only : null };
}

const latestOf = (event: string) =>
  `ifnull((SELECT max(event_id) FROM ${event} WHERE datastore_guid = datastore.guid), 0)`;

/**
 * All that have the account's entries, the one first that others of its exports belong to when nobody can be asked: what
 * the assistant may not read is never to become open to it, and of several sources somebody keeps up the latest.
 */
const FIND_SOURCES = `
  SELECT guid, name FROM datastore
  WHERE status NOT IN ('deleting', 'deleted')
    AND _id IN (SELECT datastore FROM block WHERE source_uid = ?)
  ORDER BY _id IN (${DATASTORES_OPEN_TO_AI}), max(${latestOf("event_import")}, ${latestOf("event_update")}) DESC`;

export const findSourcesOfAccount = (vault: QueryConnection, account: string): readonly KnownSource[] =>
  vault.all<KnownSource>(FIND_SOURCES, account);

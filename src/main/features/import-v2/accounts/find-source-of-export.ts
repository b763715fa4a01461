import { z } from "zod";
import type { ExportOwner, KnownSource } from "../../../../../shared/imports/recognition.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { openUserVault } from "../../../database/vault/open-user-vault.ts";
import { getExportFileThreads } from "../archives/export-file-threads.ts";

const RequestSchema = z.object({ vaultId: z.string(), path: z.string().min(1), kind: z.string() });
export type OwnerRequest = z.infer<typeof RequestSchema>;

/** For the window. */
export async function findSourceOfExport(request: unknown): Promise<ExportOwner> {
  const { vaultId, ...place } = RequestSchema.parse(request);
  const account = await getExportFileThreads().run("readAccount", place);
  if (account === null) return { account, source: null };
  const source = findSourceOfAccount((await openUserVault(vaultId)).connect(), account);
  return { account, source: source ?? null };
}

/** The only source that has the account's entries. */
export function findSourceOfAccount(vault: QueryConnection, account: string): KnownSource | undefined {
  const sql = `
    SELECT guid, name FROM datastore
    WHERE status NOT IN ('deleting', 'deleted')
      AND _id IN (SELECT datastore FROM block WHERE source_uid = ?)
    LIMIT 2`;
  const [only, ...others] = vault.all<KnownSource>(sql, account);
  return others.length === 0 ? only : undefined;
}

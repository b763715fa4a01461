import { randomUUID } from "node:crypto";
import { z } from "zod";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";

const IdsSchema = z.array(z.int()).readonly();
const PackagedContentSchema = z.object({
  datastoreIds: IdsSchema,
  blockIds: IdsSchema,
  /** Of whose documents one goes. Nobody can tell any more to which of them a paragraph belonged that is gone. */
  projectDatastoreId: z.int().optional(),
});
/** Something that packages may hold. */
export type PackagedContent = z.infer<typeof PackagedContentSchema>;

const KEY_PREFIX = "deleted_packaged_content:";

/** Notes what is being deleted: only the files of packages tell whether they hold it, and those may be away. */
export function noteDeletedContent(vault: QueryConnection, content: PackagedContent): void {
  if (!vault.get("SELECT 1 FROM vault_context_package_job LIMIT 1")) return;
  const key = KEY_PREFIX + randomUUID();
  vault.run("INSERT INTO vault_settings (key, value) VALUES (?, ?)", key, JSON.stringify(content));
}

/** By the names of their notes. */
export function listDeletedContent(vault: QueryConnection): ReadonlyMap<string, PackagedContent> {
  const sql = "SELECT key, value FROM vault_settings WHERE key GLOB ?";
  const notes = vault.all<{ key: string; value: string }>(sql, `${KEY_PREFIX}*`);
  return new Map(notes.map(({ key, value }) => [key, PackagedContentSchema.parse(JSON.parse(value))]));
}

export function forgetDeletedContent(vault: QueryConnection, keys: Iterable<string>): void {
  for (const key of keys) vault.run("DELETE FROM vault_settings WHERE key = ?", key);
}

import { readdir } from "node:fs/promises";
import type { VaultDeletion } from "../vault-channel-config.ts";

/** What people have put into the inbox of a vault outlives the vault. Tells of the first of these folders that holds any. */
export async function describeLeftInbox(folders: readonly string[]): Promise<VaultDeletion["inboxLeft"]> {
  for (const folder of folders) {
    const names = await readdir(folder).catch(() => []);
    // Systems put hidden files anywhere.
    const fileCount = names.filter((name) => !name.startsWith(".")).length;
    if (fileCount > 0) return { folder, fileCount };
  }
  return undefined;
}

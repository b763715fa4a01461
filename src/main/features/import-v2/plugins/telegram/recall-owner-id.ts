import type { PluginContext } from "../../framework/plugin-context.ts";
import { FOLDERS } from "./entities/folder-entity.ts";
import { ACCOUNT_UID } from "./uids.ts";

/** Whose messages are one's own, where the export doesn't tell it. */
export function recallOwnerId({ knownBlocks }: PluginContext): number | undefined {
  const people = knownBlocks?.childrenOf(FOLDERS.contacts.sourceUid) ?? [];
  const account = people.find(({ uid }) => uid.startsWith(ACCOUNT_UID));
  return account && Number(account.uid.slice(ACCOUNT_UID.length));
}

import type { PluginContext } from "../../framework/plugin-context.ts";
import { classifyChatType } from "./chat-types.ts";
import { FOLDERS, type FolderKey } from "./entities/folder-entity.ts";
import type { TelegramExport } from "./read-export.ts";
import { ACCOUNT_UID, uidOfChat } from "./uids.ts";

/**
 * People export a single chat, or tick what they want of their account. What such an export could not have shown stays in
 * the vault. Gives the names of the folders that stay as they are.
 */
export function keepOtherChats(
  { exportFormat, chats, contacts, owner }: TelegramExport,
  { knownBlocks, reportUnread }: PluginContext,
): ReadonlySet<string> {
  const exported = new Set<string>(chats.map(uidOfChat));
  const kinds = new Set<FolderKey>(chats.map(({ type }) => classifyChatType(type)));
  if (contacts.length > 0 || owner) kinds.add("contacts");
  const kept = new Set<string>();
  for (const [kind, { sourceUid, title }] of Object.entries(FOLDERS)) {
    const isWhole = exportFormat === "account_export" && kinds.has(kind as FolderKey);
    if (isWhole || !knownBlocks?.childrenOf(sourceUid).some(({ uid }) => !exported.has(uid))) continue;
    reportUnread({ uid: sourceUid, missingPart: title });
    kept.add(sourceUid);
  }
  return kept;
}

/** Whose messages are one's own, where the export doesn't tell it. */
export function recallOwnerId({ knownBlocks }: PluginContext): number | undefined {
  const people = knownBlocks?.childrenOf(FOLDERS.contacts.sourceUid) ?? [];
  const account = people.find(({ uid }) => uid.startsWith(ACCOUNT_UID));
  return account && Number(account.uid.slice(ACCOUNT_UID.length));
}

import type { PluginContext } from "../../framework/plugin-context.ts";
import type { SourcePart } from "../../framework/source-part.ts";
import type { KnownBlocks } from "../../pipeline/known-blocks.ts";
import { CHAT_KINDS, classifyChatType } from "./chat-types.ts";
import { FOLDERS } from "./entities/folder-entity.ts";
import { readChat, type TelegramChat } from "./export-records.ts";
import type { TelegramExport } from "./read-export.ts";
import { tickOf } from "./ticks.ts";
import { titleOfChat } from "./title-of-chat.ts";
import { ACCOUNT_UID, uidOfChat } from "./uids.ts";

interface KnownChat extends TelegramChat {
  readonly uid: string;
}

type Report = PluginContext["reportUnread"];

/** People export a single chat, or tick what they want of their account. Only of this, the export tells what is gone. */
export function findReadParts(
  read: TelegramExport,
  { knownBlocks, reportUnread }: PluginContext,
): readonly SourcePart[] {
  if (!knownBlocks) return [];
  const { exportFormat, chats, leftChats } = read;
  const exported = new Set<string>(chats.map(uidOfChat));
  const left = new Set<string>(leftChats.map(uidOfChat));
  const ticks = new Set(exportFormat === "account_export" ? chats.map(({ type }) => tickOf(type)) : []);
  const isRead = ({ uid, type }: KnownChat): boolean => {
    const tick = tickOf(type);
    return exported.has(uid) || (tick !== undefined && ticks.has(tick) && !left.has(uid));
  };
  const { known = [], kept = [] } = Object.groupBy(listKnownChats(knownBlocks), (chat) =>
    isRead(chat) ? "known" : "kept",
  );
  const people = findReadPeople(read, knownBlocks, reportUnread);
  reportKept(kept, read, reportUnread);
  return [...people, ...known.map(({ uid }) => ({ uid }))];
}

const listKnownChats = (knownBlocks: KnownBlocks): KnownChat[] =>
  CHAT_KINDS.flatMap((kind) => knownBlocks.childrenOf(FOLDERS[kind].sourceUid)).map(({ uid }) => ({
    ...readChat(knownBlocks.metadataOf(uid)?.original),
    uid,
  }));

function findReadPeople(
  { contacts, owner }: TelegramExport,
  knownBlocks: KnownBlocks,
  reportUnread: Report,
): SourcePart[] {
  const { sourceUid: uid, title: missingPart } = FOLDERS.contacts;
  const known = knownBlocks.childrenOf(uid);
  const accounts = known.filter((person) => person.uid.startsWith(ACCOUNT_UID));
  // Nobody needs to hear that their account is kept.
  if (!owner) for (const account of accounts) reportUnread({ uid: account.uid, isUnchanged: true });
  if (contacts.length > 0) return [{ uid }];
  if (known.length > accounts.length) reportUnread({ uid, missingPart });
  return [];
}

/** Few names are told: those of folders and kinds. Only one that is alone of its kind goes by its own. */
function reportKept(kept: readonly KnownChat[], { chats, leftChats }: TelegramExport, reportUnread: Report) {
  const exportedKinds = new Set(chats.map(({ type }) => classifyChatType(type)));
  const left = new Set<string>(leftChats.map(uidOfChat));
  const folderOf = ({ type }: KnownChat) => {
    const kind = classifyChatType(type);
    return exportedKinds.has(kind) ? undefined : FOLDERS[kind].title;
  };
  const kindOf = ({ uid, type }: KnownChat) =>
    left.has(uid) ? "Chats that you left" : (tickOf(type) ?? "Other chats");
  for (const [name, namesakes] of Map.groupBy(kept, (chat) => folderOf(chat) ?? kindOf(chat))) {
    const [chat] = namesakes;
    const isAlone = namesakes.length === 1 && !folderOf(chat!);
    const missingPart = (isAlone && titleOfChat(chat!)) || name;
    for (const { uid } of namesakes) reportUnread({ uid, missingPart });
  }
}

import type { PluginContext } from "../../framework/plugin-context.ts";
import type { SourcePart } from "../../framework/source-part.ts";
import type { KnownBlocks } from "../../pipeline/known-blocks.ts";
import { keepOtherAccounts } from "../../shared/keep-other-accounts.ts";
import { CHAT_KINDS, classifyChatType } from "./chat-types.ts";
import { FOLDERS } from "./entities/folder-entity.ts";
import { readChat, type TelegramChat } from "./export-records.ts";
import type { TelegramExport } from "./read-export.ts";
import { tickOf, wouldHave } from "./ticks.ts";
import { titleOfChat } from "./title-of-chat.ts";
import { ACCOUNT_UID, uidOfChat } from "./uids.ts";

interface KnownChat extends TelegramChat {
  readonly uid: string;
}

type Report = PluginContext["reportUnread"];

/** People export a single chat, or tick what they want of their account. Only of this, the export tells what is gone. */
export function findReadParts(read: TelegramExport, context: PluginContext): readonly SourcePart[] {
  const { knownBlocks, reportUnread } = context;
  if (!knownBlocks) return [];
  const { chats, leftChats, owner } = read;
  const exported = new Set<string>(chats.map(uidOfChat));
  const left = new Set<string>(leftChats.map(uidOfChat));
  const ticks = findTicks(read);
  const people = knownBlocks.childrenOf(FOLDERS.contacts.sourceUid).map(({ uid }) => uid);
  const accounts = people.filter((uid) => uid.startsWith(ACCOUNT_UID));
  const hasOthers = keepOtherAccounts(accounts, owner && `${ACCOUNT_UID}${owner.user_id}`, context);
  const isRead = ({ uid, type }: KnownChat): boolean =>
    !hasOthers && (exported.has(uid) || (!left.has(uid) && wouldHave(type, ticks)));
  const { known = [], kept = [] } = Object.groupBy(listKnownChats(knownBlocks), (chat) =>
    isRead(chat) ? "known" : "kept",
  );
  const { sourceUid: contactsUid, title: missingPart } = FOLDERS.contacts;
  const hasReadContacts = !hasOthers && read.contacts.length > 0;
  if (!hasReadContacts && people.length > accounts.length) reportUnread({ uid: contactsUid, missingPart });
  reportKept(kept, read, reportUnread);
  return [...(hasReadContacts ? [{ uid: contactsUid }] : []), ...known.map(({ uid }) => ({ uid }))];
}

const listKnownChats = (knownBlocks: KnownBlocks): KnownChat[] =>
  CHAT_KINDS.flatMap((kind) => knownBlocks.childrenOf(FOLDERS[kind].sourceUid)).map(({ uid }) => ({
    ...readChat(knownBlocks.metadataOf(uid)?.original),
    uid,
  }));

/** The export of a single chat has none. */
const findTicks = ({ exportFormat, chats }: TelegramExport): ReadonlySet<string | undefined> =>
  new Set(exportFormat === "account_export" ? chats.map(({ type }) => tickOf(type)) : []);

/**
 * Few names are told: those of folders and kinds. A chat goes by its own if the export has others of its kind, or if it is
 * alone.
 */
function reportKept(kept: readonly KnownChat[], read: TelegramExport, reportUnread: Report) {
  const { chats, leftChats } = read;
  const exportedKinds = new Set(chats.map(({ type }) => classifyChatType(type)));
  const left = new Set<string>(leftChats.map(uidOfChat));
  const folderOf = ({ type }: KnownChat) => {
    const kind = classifyChatType(type);
    return exportedKinds.has(kind) ? undefined : FOLDERS[kind].title;
  };
  const ticks = findTicks(read);
  const kindOf = (chat: KnownChat) => {
    if (left.has(chat.uid)) return "Chats that you left";
    const tick = tickOf(chat.type) ?? "Other chats";
    return (ticks.has(tick) && titleOfChat(chat)) || tick;
  };
  for (const [name, namesakes] of Map.groupBy(kept, (chat) => folderOf(chat) ?? kindOf(chat))) {
    const [chat] = namesakes;
    const isAlone = namesakes.length === 1 && !folderOf(chat!);
    const missingPart = (isAlone && titleOfChat(chat!)) || name;
    for (const { uid } of namesakes) reportUnread({ uid, missingPart });
  }
}

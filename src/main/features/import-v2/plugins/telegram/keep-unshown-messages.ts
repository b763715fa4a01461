import type { PluginContext } from "../../framework/plugin-context.ts";
import type { KnownBlock, KnownBlocks } from "../../pipeline/known-blocks.ts";
import { classifyChatType } from "./chat-types.ts";
import { readSender } from "./export-records.ts";
import type { ExportedChat, TelegramExport } from "./read-export.ts";
import { recallOwnerId } from "./recall-owner-id.ts";
import { isSenderMe, numberOfSender, senderIdOf } from "./sender.ts";
import { numberOfMessage, uidOfChat } from "./uids.ts";

/**
 * Keeps what the export could not have shown of its chats: that of a single one may be limited to some days, and of groups
 * and channels, "Only my messages" may be ticked. Gives the names of the chats that have such messages.
 */
export function keepUnshownMessages(read: TelegramExport, context: PluginContext): ReadonlySet<string> {
  const { knownBlocks, reportUnread, tempDb } = context;
  const partial = new Set<string>();
  if (!knownBlocks) return partial;
  const ownerId = read.owner?.user_id ?? recallOwnerId(context);
  const isSingle = read.exportFormat === "single_chat_export";
  for (const chat of read.chats) {
    const chatUid = uidOfChat(chat);
    const hasOnlyOwn = mayHaveOnlyOwn(chat, ownerId);
    if (!isSingle && !hasOnlyOwn) continue;
    const messages = knownBlocks.childrenOf(chatUid);
    const ofOtherDays = isSingle ? messages.filter((message) => isOfOtherDays(message, chat)) : [];
    const ofOthers = hasOnlyOwn ? messages.filter((message) => isOfOthers(message, chat, knownBlocks)) : [];
    const unshown = new Map([
      ...ofOthers.map(({ uid }) => [uid, "Messages of others"] as const),
      ...ofOtherDays.map(({ uid }) => [uid, "Messages of other days"] as const),
    ]);
    if (unshown.size === 0) continue;
    partial.add(chatUid);
    chat.facts.addKnown(unshown.size, knownBlocks.find(chatUid), knownBlocks.metadataOf(chatUid));
    tempDb.transactionSync(() => {
      for (const [uid, missingPart] of unshown) reportUnread({ uid, missingPart });
    });
  }
  return partial;
}

function mayHaveOnlyOwn(
  { type, facts: { senders } }: ExportedChat,
  ownerId: number | string | null | undefined,
) {
  if (classifyChatType(type) === "private" || senders.size > 1) return false;
  return ownerId == null || [...senders].every((sender) => isSenderMe(sender, ownerId));
}

/** Later messages have higher numbers. One without a number may be of any day. */
function isOfOtherDays({ uid }: KnownBlock, chat: ExportedChat): boolean {
  const number = numberOfMessage(uidOfChat(chat), uid);
  const { lowestNumber, highestNumber } = chat.facts;
  return !(number >= lowestNumber && number <= highestNumber);
}

function isOfOthers({ uid }: KnownBlock, { facts }: ExportedChat, knownBlocks: KnownBlocks): boolean {
  const sender = senderIdOf(readSender(knownBlocks.metadataOf(uid)?.original));
  return !facts.senders.has(numberOfSender(sender));
}

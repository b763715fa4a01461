import type { PluginContext } from "../../framework/plugin-context.ts";
import type { MessageNames } from "./message-names.ts";

type Context = Pick<PluginContext, "knownBlocks" | "reportUnread">;

/**
 * Messages that a conversation shares with its copies still belong to it when an export lacks it. To be called once all
 * exported ones are noted.
 */
export function noteKnownConversations(names: MessageNames, { knownBlocks }: Context): void {
  for (const { uid, metadata } of knownBlocks?.rootsFrom("") ?? []) {
    if (metadata.processed_data?.blockType !== "conversation" || names.isNoted(uid)) continue;
    const messageIds = knownBlocks!.childrenOf(uid).map((message) => message.uid.replace(`_${uid}`, ""));
    names.note(uid, knownBlocks!.find(uid)!.ctime, messageIds);
  }
}

/** Nobody needs to hear that an export doesn't name an account, or another one. `start` begins the names of their blocks. */
export function keepAccounts(start: string, { knownBlocks, reportUnread }: Context): void {
  for (const { uid } of knownBlocks?.rootsFrom(start) ?? []) reportUnread({ uid, isUnchanged: true });
}

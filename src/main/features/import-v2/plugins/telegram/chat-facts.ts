/*
 * Gathers the message count, the senders and the time range of a chat while its messages go by.
 * After the last add, recallTimes replaces both ends of the range with the times their messages
 * have as blocks, and addKnown then merges what the vault already holds. In the reverse order
 * recallTimes would overwrite the earlier start that addKnown found.
 */
import type { KnownBlocks } from "../../pipeline/known-blocks.ts";
import { readTime, type TelegramMessage } from "./export-records.ts";
import { senderNameOf } from "./sender.ts";
import { timeOfMessage } from "./time-of-message.ts";
import { uidOfMessage } from "./uids.ts";

/** What the messages of a chat tell of it as a whole. */
export class ChatFacts {
  messageCount = 0;
  serviceMessageCount = 0;
  earliest: Date | undefined;
  latest: Date | undefined;
  #first: TelegramMessage | undefined;
  #last: TelegramMessage | undefined;
  readonly participants = new Set<string>();

  add(message: TelegramMessage): void {
    this.messageCount += 1;
    if (message.type === "service") this.serviceMessageCount += 1;
    const sender = senderNameOf(message);
    if (sender) this.participants.add(sender);
    const time = readTime(message);
    if (!time) return;
    // Both comparisons must come before #addTime, which moves the bounds they look at. Of messages
    // with equal times the first one stays.
    if (!this.earliest || time < this.earliest) this.#first = message;
    if (!this.latest || time > this.latest) this.#last = message;
    this.#addTime(time);
  }

  /** Once it is known of which chat they are. */
  recallTimes(chatUid: string, knownBlocks: KnownBlocks): void {
    const recall = (message: TelegramMessage | undefined) =>
      message && timeOfMessage(message, uidOfMessage(chatUid, message.id), knownBlocks);
    this.earliest = recall(this.#first);
    this.latest = recall(this.#last);
  }

  /** An export may hold a part of a chat. All others of its messages stay in the vault. */
  addKnown(chatUid: string, knownBlocks: KnownBlocks | undefined): void {
    const chat = knownBlocks?.find(chatUid);
    if (!chat) return;
    const { entity, processed_data } = knownBlocks!.metadataOf(chatUid) ?? {};
    const { participants } = entity?.properties ?? {};
    if (Array.isArray(participants)) for (const name of participants) this.participants.add(String(name));
    // The larger count and not the sum, since both may cover the same messages: 120 here and 500
    // known give 500.
    this.messageCount = Math.max(this.messageCount, Number(processed_data?.messageCount) || 0);
    // A ctime of 0 stands for an unknown time and must not become the start.
    if (this.earliest && chat.ctime !== 0 && chat.ctime < this.earliest.getTime()) {
      this.earliest = new Date(chat.ctime);
    }
  }

  #addTime(time: Date): void {
    if (!this.earliest || time < this.earliest) this.earliest = time;
    if (!this.latest || time > this.latest) this.latest = time;
  }
}

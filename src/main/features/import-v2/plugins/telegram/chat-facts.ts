import type { BlockMetadata } from "../../framework/block-metadata.ts";
import type { KnownBlock, KnownBlocks } from "../../pipeline/known-blocks.ts";
import { readTime, type TelegramMessage } from "./export-records.ts";
import { numberOfSender, senderIdOf, senderNameOf } from "./sender.ts";
import { timeOfMessage } from "./time-of-message.ts";
import { uidOfMessage } from "./uids.ts";

/** What the messages of a chat tell of it as a whole. */
export class ChatFacts {
  messageCount = 0;
  serviceMessageCount = 0;
  earliest: Date | undefined;
  latest: Date | undefined;
  lowestNumber = Number.POSITIVE_INFINITY;
  highestNumber = Number.NEGATIVE_INFINITY;
  #first: TelegramMessage | undefined;
  #last: TelegramMessage | undefined;
  readonly participants = new Set<string>();
  /** By their numbers. */
  readonly senders = new Set<string>();

  add(message: TelegramMessage): void {
    this.messageCount += 1;
    if (message.type === "service") this.serviceMessageCount += 1;
    this.senders.add(numberOfSender(senderIdOf(message)));
    const sender = senderNameOf(message);
    if (sender) this.participants.add(sender);
    this.#addNumber(Number(message.id ?? Number.NaN));
    const time = readTime(message);
    if (!time) return;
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

  /** Of a chat from which the vault keeps some messages. */
  addKnown(messageCount: number, chat: KnownBlock | undefined, metadata: BlockMetadata | undefined): void {
    this.messageCount += messageCount;
    const { participants } = metadata?.entity?.properties ?? {};
    if (Array.isArray(participants)) for (const name of participants) this.participants.add(String(name));
    if (!chat) return;
    this.#addTime(new Date(chat.ctime));
    this.#addTime(new Date(chat.mtime));
  }

  #addNumber(number: number): void {
    if (Number.isNaN(number)) return;
    this.lowestNumber = Math.min(this.lowestNumber, number);
    this.highestNumber = Math.max(this.highestNumber, number);
  }

  #addTime(time: Date): void {
    if (!this.earliest || time < this.earliest) this.earliest = time;
    if (!this.latest || time > this.latest) this.latest = time;
  }
}

import { readTime, type TelegramMessage } from "./export-records.ts";
import { senderNameOf } from "./sender.ts";

/** What the messages of a chat tell of it as a whole. */
export class ChatFacts {
  messageCount = 0;
  serviceMessageCount = 0;
  earliest: Date | undefined;
  latest: Date | undefined;
  readonly participants = new Set<string>();

  add(message: TelegramMessage): void {
    this.messageCount += 1;
    if (message.type === "service") this.serviceMessageCount += 1;
    const sender = senderNameOf(message);
    if (sender) this.participants.add(sender);
    const time = readTime(message);
    if (!time) return;
    if (!this.earliest || time < this.earliest) this.earliest = time;
    if (!this.latest || time > this.latest) this.latest = time;
  }
}

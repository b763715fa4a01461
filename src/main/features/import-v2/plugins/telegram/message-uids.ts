import { hash } from "node:crypto";
import type { TelegramMessage } from "./export-records.ts";
import { uidOfMessage } from "./uids.ts";

/** Long enough for namesakes, and small enough to be kept for millions of messages. */
const PRINT_LENGTH = 7;

/** Names messages by their numbers. Those without one, or with that of another message, also by what they say. */
export class MessageUids {
  readonly #printsByChat = new Map<string, Map<TelegramMessage["id"], number>>();

  next(chatUid: string, message: TelegramMessage): string {
    const { id } = message;
    const prints = this.#printsByChat.get(chatUid) ?? new Map<TelegramMessage["id"], number>();
    this.#printsByChat.set(chatUid, prints);
    const print = printOf(message);
    const uid = uidOfMessage(chatUid, id ?? "");
    const known = prints.get(id);
    if (id != null && (known ?? print) === print) {
      prints.set(id, print);
      return uid;
    }
    return `${uid}_${print}`;
  }
}

function printOf({ date, date_unixtime, from_id, text, photo, file }: TelegramMessage): number {
  const said = JSON.stringify([date_unixtime ?? date, from_id, text, photo, file]);
  return Number.parseInt(hash("sha256", said).slice(0, PRINT_LENGTH), 16);
}

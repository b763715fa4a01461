import type { TelegramMessage } from "./export-records.ts";

export type SenderId = string | number | null | undefined;

type Sender = Pick<TelegramMessage, "from_id" | "actor_id">;

export const senderIdOf = ({ from_id, actor_id }: Sender): SenderId => from_id || actor_id;

export const senderNameOf = ({ from, actor }: TelegramMessage): string | undefined =>
  from || actor || undefined;

/** Messages name people as "user" and their number; in older exports it is the number alone. */
const numberOfSender = (id: SenderId): string => String(id ?? "").replace(/^user/, "");

export const isSenderMe = (senderId: SenderId, ownerId: SenderId): boolean =>
  Boolean(ownerId) && numberOfSender(senderId) === String(ownerId);

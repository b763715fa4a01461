import type { TelegramMessage } from "./export-records.ts";

export type SenderId = string | number | null | undefined;

export const senderIdOf = ({ from_id, actor_id }: Pick<TelegramMessage, "from_id" | "actor_id">): SenderId =>
  from_id || actor_id;

export const senderNameOf = ({ from, actor }: TelegramMessage): string | undefined =>
  from || actor || undefined;

/** Messages name people as "user" and their number; in older exports it is the number alone. */
export const isSenderMe = (senderId: SenderId, ownerId: SenderId): boolean =>
  Boolean(ownerId) && (senderId === ownerId || senderId === `user${ownerId}`);

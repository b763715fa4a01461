import type { TelegramMessage } from "./export-records.ts";

type Id = string | number | null | undefined;

export const senderIdOf = ({ from_id, actor_id }: TelegramMessage): Id => from_id || actor_id;

export const senderNameOf = ({ from, actor }: TelegramMessage): string | undefined =>
  from || actor || undefined;

/** Messages name people as "user" and their number; in older exports it is the number alone. */
export const isSenderMe = (senderId: Id, ownerId: Id): boolean =>
  Boolean(ownerId) && (senderId === ownerId || senderId === `user${ownerId}`);

import {
  fullNameOf,
  type TelegramChat,
  type TelegramContact,
  type TelegramMessage,
} from "./export-records.ts";

export const uidOfChat = ({ id }: Pick<TelegramChat, "id">): string => `telegram_chat_${id}`;

/** The number of the account follows. */
export const ACCOUNT_UID = "telegram_account_";

export const uidOfMessage = (chatUid: string, id: TelegramMessage["id"]): string =>
  `telegram_msg_${chatUid}_${id}`;

/** A new contact must not rename the others, so only those with the same number are counted. */
export function uidOfContact(contact: TelegramContact, counts: Map<string, number>): string {
  const name = contact.phone_number || fullNameOf(contact);
  const count = counts.get(name) ?? 0;
  counts.set(name, count + 1);
  return `telegram_contact_${count}_${name}`;
}

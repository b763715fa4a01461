import type { TelegramChat } from "./export-records.ts";

/** Chats that everybody has, which the export tells only by their types. */
const TITLES: ReadonlyMap<string | null | undefined, string> = new Map([
  ["saved_messages", "Saved Messages"],
  ["replies", "Replies"],
  ["verification_codes", "Verification Codes"],
]);

export const titleOfChat = ({ name, type }: TelegramChat): string | undefined => name || TITLES.get(type);

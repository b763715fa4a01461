export type ChatKind = "private" | "group" | "channel";

export const CHAT_KINDS: readonly ChatKind[] = ["private", "group", "channel"];

const GROUPS: ReadonlySet<string> = new Set([
  "private_group",
  "private_supergroup",
  "public_group",
  "public_supergroup",
]);
const CHANNELS: ReadonlySet<string> = new Set(["private_channel", "public_channel"]);

/** Chats with one person, with a bot and with oneself are all private. */
export function classifyChatType(type: string | null | undefined): ChatKind {
  if (CHANNELS.has(type ?? "")) return "channel";
  return GROUPS.has(type ?? "") ? "group" : "private";
}

/** The lists of chats in an export, the second one of those that people have left. */
export const CHAT_LISTS = ["chats", "left_chats"] as const;

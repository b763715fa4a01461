const PERSONAL = "Personal chats";
const PRIVATE_GROUPS = "Private groups";
const PUBLIC_GROUPS = "Public groups";

/** What people tick when they export their account, by the types of the chats that come with it. */
const TICKS: ReadonlyMap<string, string> = new Map([
  ["saved_messages", PERSONAL],
  ["personal_chat", PERSONAL],
  ["bot_chat", "Bot chats"],
  ["private_group", PRIVATE_GROUPS],
  ["private_supergroup", PRIVATE_GROUPS],
  ["public_group", PUBLIC_GROUPS],
  ["public_supergroup", PUBLIC_GROUPS],
  ["private_channel", "Private channels"],
  ["public_channel", "Public channels"],
]);

export const tickOf = (type: string | null | undefined): string | undefined => TICKS.get(type ?? "");

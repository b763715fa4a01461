const PERSONAL = "Personal chats";
const PRIVATE_GROUPS = "Private groups";
const PUBLIC_GROUPS = "Public groups";
const PRIVATE_CHANNELS = "Private channels";
const PUBLIC_CHANNELS = "Public channels";

/** What people tick when they export their account, by the types of the chats that come with it. */
const TICKS: ReadonlyMap<string, string> = new Map([
  ["saved_messages", PERSONAL],
  ["personal_chat", PERSONAL],
  ["bot_chat", "Bot chats"],
  ["private_group", PRIVATE_GROUPS],
  ["private_supergroup", PRIVATE_GROUPS],
  ["public_group", PUBLIC_GROUPS],
  ["public_supergroup", PUBLIC_GROUPS],
  ["private_channel", PRIVATE_CHANNELS],
  ["public_channel", PUBLIC_CHANNELS],
]);

export const tickOf = (type: string | null | undefined): string | undefined => TICKS.get(type ?? "");

/** Groups and channels can be made public, and private again. */
const COUNTERPARTS: ReadonlyMap<string, string> = new Map([
  [PRIVATE_GROUPS, PUBLIC_GROUPS],
  [PUBLIC_GROUPS, PRIVATE_GROUPS],
  [PRIVATE_CHANNELS, PUBLIC_CHANNELS],
  [PUBLIC_CHANNELS, PRIVATE_CHANNELS],
]);

/**
 * Whether an export for which these were ticked would have a chat, were it still there. Small groups get another number
 * when they grow, so that none can tell it of them.
 */
export function wouldHave(type: string | null | undefined, ticks: ReadonlySet<string | undefined>): boolean {
  const tick = tickOf(type);
  if (tick === undefined || type === "private_group") return false;
  return ticks.has(tick) && ticks.has(COUNTERPARTS.get(tick) ?? tick);
}

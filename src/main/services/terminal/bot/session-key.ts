const PREFIX = "telegram:";

/** Names a chat's session; stored with its thread, so the form must stay. */
export const toSessionKey = (chatId: string): string => PREFIX + chatId;

/** Empty when the key names no chat. */
export const toChatId = (sessionKey: string): string =>
  sessionKey.startsWith(PREFIX) ? sessionKey.slice(PREFIX.length) : "";

const REMOTE_URL = /^\s*(?:(?:https?|ftps?|wss?):[\\/]|[\\/]{2})/i;

/** Whether a text is the address of something on another computer, or a record or list holds one anywhere. */
export function containsRemoteUrl(value: unknown): boolean {
  return searchIn(value, new Set());
}

function searchIn(value: unknown, visited: Set<object>): boolean {
  if (typeof value === "string") return REMOTE_URL.test(value);
  if (typeof value !== "object" || value === null || visited.has(value)) return false;
  visited.add(value);
  return Object.values(value).some((member) => searchIn(member, visited));
}

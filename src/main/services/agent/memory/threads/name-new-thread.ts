const TIME = new Intl.DateTimeFormat("en-US", {
  month: "short",
  day: "numeric",
  hour: "2-digit",
  minute: "2-digit",
});

/** For a conversation that nobody has named yet. */
export function nameNewThread(now = new Date()): string {
  return `Chat ${TIME.format(now)}`;
}

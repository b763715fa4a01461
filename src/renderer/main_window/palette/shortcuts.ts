import { commandStore, listCommands } from "./commands.ts";

const isMac = navigator.userAgent.includes("Mac");

/** "Mod+Shift+K" for a pressed combination. */
export function describeKeys(event: KeyboardEvent): string {
  const { ctrlKey, metaKey, shiftKey, altKey, key } = event;
  const modifiers = [(isMac ? metaKey : ctrlKey) && "Mod", shiftKey && "Shift", altKey && "Alt"];
  return [...modifiers.filter(Boolean), key.length === 1 ? key.toUpperCase() : key].join("+");
}

/** Runs the command whose shortcut is pressed, wherever the focus is. */
export function followShortcuts(): () => void {
  const listener = (event: KeyboardEvent) => {
    if (event.defaultPrevented || event.isComposing || event.repeat) return;
    const keys = describeKeys(event);
    // Only combinations: a single key belongs to the field or list that has the focus.
    if (!keys.includes("+")) return;
    const command = listCommands(commandStore.value).findLast(({ shortcut }) => shortcut === keys);
    if (!command) return;
    event.preventDefault();
    command.run();
  };
  window.addEventListener("keydown", listener);
  return () => window.removeEventListener("keydown", listener);
}

import { latinKey } from "../primitives/latin-key.ts";
import { commandStore, listCommands } from "./commands.ts";

const isMac = navigator.userAgent.includes("Mac");
/** A sign such as "?" may need the shift key, depending on the keyboard. */
const SIGN = /^[^\p{L}\p{N}\s]$/u;
export const FIELDS = "input, textarea, select, [contenteditable], [role=textbox]";
/** What lies behind them waits. */
const OVERLAYS = "[role=dialog], [role=alertdialog], [role=menu], [role=listbox]";

/** "Mod+Shift+K" for a pressed combination. */
export function describeKeys(event: KeyboardEvent): string {
  const { ctrlKey, metaKey, shiftKey, altKey } = event;
  const key = latinKey(event);
  const isShifted = shiftKey && !SIGN.test(key);
  const modifiers = [(isMac ? metaKey : ctrlKey) && "Mod", isShifted && "Shift", altKey && "Alt"];
  return [...modifiers.filter(Boolean), key.length === 1 ? key.toUpperCase() : key].join("+");
}

/** Runs the command whose shortcut is pressed, wherever the focus is. */
export function followShortcuts(): () => void {
  const listener = (event: KeyboardEvent) => {
    // Whether the default is prevented says nothing: the browser's own shortcuts always are. Who uses such a key
    // itself stops the event.
    if (event.isComposing || event.repeat) return;
    const keys = describeKeys(event);
    if (!keys.includes("+") && belongsToFocus(event)) return;
    const command = listCommands(commandStore.value).find(({ shortcut }) => shortcut === keys);
    if (!command) return;
    event.preventDefault();
    command.run();
  };
  window.addEventListener("keydown", listener);
  return () => window.removeEventListener("keydown", listener);
}

/** A single key is a letter of the field that has the focus, or finds an entry in a menu. */
const belongsToFocus = ({ target }: KeyboardEvent): boolean =>
  target instanceof Element && target.closest(`${FIELDS}, ${OVERLAYS}`) !== null;

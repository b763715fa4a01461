/*
 * Turns a key combination written with plus signs into a small key label for the current platform.
 */
import { cx } from "./cx.ts";

const isMac = navigator.userAgent.includes("Mac");
const MAC_SIGNS: Readonly<Record<string, string>> = { Mod: "⌘", Shift: "⇧", Alt: "⌥", Enter: "↵" };
const SIGNS: Readonly<Record<string, string>> = { Mod: "Ctrl", Enter: "↵" };

/** A key combination such as "Mod+K", in the signs of this system. */
export function Shortcut({ keys, inverse }: { keys: string; inverse?: boolean }) {
  // A part without a sign stays as written: "Mod+Shift+K" gives "⌘⇧K" on a Mac and "Ctrl Shift K"
  // elsewhere.
  const signs = keys.split("+").map((key) => (isMac ? MAC_SIGNS : SIGNS)[key] ?? key);
  return (
    <kbd
      className={cx(
        "shrink-0 rounded border px-1 font-sans text-[0.6875rem] leading-4 tabular-nums",
        inverse ? "border-surface-0/25 opacity-80" : "border-border-default text-text-tertiary",
      )}
    >
      {signs.join(isMac ? "" : " ")}
    </kbd>
  );
}

import { describeKeys, FIELDS } from "./shortcuts.ts";

const DIALOGS = "[role=dialog], [role=alertdialog]";
const LISTS = "[role=menu], [role=listbox], [role=tree], [role=grid]";

/** The key that selects all means the text where one reads, not that of the whole window. Lists select their rows. */
export function followSelectAll(): () => void {
  const listener = (event: KeyboardEvent) => {
    const { target, defaultPrevented } = event;
    if (defaultPrevented || describeKeys(event) !== "Mod+A" || !(target instanceof Element)) return;
    if (target.closest(FIELDS)) return;
    event.preventDefault();
    const text = target.closest(LISTS) ? null : findText(target);
    if (text) getSelection()?.selectAllChildren(text);
  };
  window.addEventListener("keydown", listener);
  return () => window.removeEventListener("keydown", listener);
}

/** Whoever has just pressed a button beside the text means it as well. */
const findText = (focused: Element): Element | null =>
  focused.closest(`${DIALOGS}, [data-scrolls]`) ??
  document.querySelector("main [data-scrolls][data-text]") ??
  document.querySelector("main");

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

/** The text of which all is selected, if it is. */
export function findAllSelected(): Node | undefined {
  const selection = getSelection();
  const range = selection?.rangeCount ? selection.getRangeAt(0) : undefined;
  // Where selected rows were taken away, the selection lies between the others.
  if (!range || range.collapsed || range.startOffset > 0) return undefined;
  const { startContainer, endContainer } = range;
  const isAll = startContainer === endContainer && startContainer instanceof HTMLElement;
  return isAll && startContainer.dataset.text !== undefined ? startContainer : undefined;
}

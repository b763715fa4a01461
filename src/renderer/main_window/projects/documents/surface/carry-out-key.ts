import { latinKey } from "../../../primitives/latin-key.ts";
import type { DocumentSession } from "../document-session.ts";
import { selectAll, type Writing } from "../text/lines.ts";
import { breakLine, indentItems, toggleBox, toggleMarks } from "../text/typing.ts";
import { openLink } from "./open-link.ts";

/** By the key that puts them around what is selected. */
const MARKS: Readonly<Record<string, string>> = { b: "**", i: "*", e: "`" };

/** Does what a key stands for in a document. False for all others, which the browser or the window knows. */
export function carryOutKey(event: KeyboardEvent, writing: Writing, session: DocumentSession): boolean {
  const { shiftKey } = event;
  const key = latinKey(event).toLowerCase();
  if (event.isComposing || event.altKey) return false;
  if (event.ctrlKey || event.metaKey) return carryOutShortcut(key, shiftKey, writing, session);
  if (key === "enter" && !shiftKey) return edit(session, breakLine(writing));
  return key === "tab" && edit(session, indentItems(writing, shiftKey ? -1 : 1));
}

function carryOutShortcut(
  key: string,
  isShifted: boolean,
  writing: Writing,
  session: DocumentSession,
): boolean {
  if (key === "z" && !isShifted) session.undo();
  else if (key === "z" || key === "y") session.redo();
  else if (isShifted) return false;
  else if (key === "a") session.edit({ ...writing, selection: selectAll(writing.lines) });
  else if (key === "enter") {
    if (!openLink(getSelection()?.focusNode?.parentElement)) session.edit(toggleBox(writing));
  } else if (key in MARKS) session.edit(toggleMarks(writing, MARKS[key]!));
  else return false;
  return true;
}

function edit(session: DocumentSession, next: Writing | undefined): boolean {
  session.edit(next);
  return next !== undefined;
}

import type { DocumentSession } from "../document-session.ts";
import { isCaret, isSameSelection, rangeOf, replaceRange, textIn, type Writing } from "../text/lines.ts";
import { leaveBullet, toggleBox } from "../text/typing.ts";
import { carryOutInput } from "./carry-out-input.ts";
import { carryOutKey } from "./carry-out-key.ts";
import { openLink } from "./open-link.ts";
import { lineOf, placeSelection, readSelection, showMarks } from "./surface-selection.ts";

/** With these keys begins what is composed of several. */
const COMPOSING_KEYS: readonly string[] = ["Process", "Dead"];

/** Has the session carry out what is typed, before the browser does it in its own way. Answers how to end that. */
export function followTyping(surface: HTMLElement, session: DocumentSession): () => void {
  const listening = new AbortController();
  const { signal } = listening;

  const read = (): Writing => {
    const { lines } = session.writing.value;
    const selection = readSelection(surface);
    if (selection) session.selection = leaveBullet({ lines, selection }, session.selection);
    return { lines, selection: session.selection };
  };

  const deleteSelected = ({ lines, selection }: Writing) => {
    if (!isCaret(selection)) session.edit(replaceRange(lines, rangeOf(selection), ""));
  };

  const onInput = (event: InputEvent) => {
    if (event.isComposing || event.inputType === "insertCompositionText") return;
    event.preventDefault();
    carryOutInput(surface, event, read(), session);
  };

  const onKey = (event: KeyboardEvent) => {
    const writing = read();
    // The browser would join the selected lines by itself.
    if (COMPOSING_KEYS.includes(event.key)) deleteSelected(writing);
    else if (carryOutKey(event, writing, session)) {
      event.preventDefault();
      event.stopPropagation();
    }
  };

  const onCompositionEnd = () => {
    session.isComposing = false;
    const { lines, selection } = read();
    const { line } = selection.focus;
    const { drawing = 0, ...written } = lines[line]!;
    const text = surface.children[line]?.textContent ?? "";
    const composed = { ...written, text, drawing: drawing + 1 };
    session.edit({ lines: lines.with(line, composed), selection }, "typing");
  };

  const onCopy = (event: ClipboardEvent) => {
    const writing = read();
    if (isCaret(writing.selection)) return;
    event.clipboardData?.setData("text/plain", textIn(writing.lines, rangeOf(writing.selection)));
    event.preventDefault();
    if (event.type === "cut") deleteSelected(writing);
  };

  const onPress = (event: MouseEvent) => {
    const piece = event.target as Element;
    const isBox = piece.closest("[data-look='box']") !== null;
    if (isBox) session.edit(toggleBox(read(), lineOf(surface, piece)));
    if (isBox || ((event.ctrlKey || event.metaKey) && openLink(piece))) event.preventDefault();
  };

  // Whoever comes back without the mouse goes on where they were. The browser would begin at the top.
  const onFocus = () => {
    if (!surface.matches(":active")) placeSelection(surface, session.selection);
  };

  const onSelection = () => {
    if (document.activeElement !== surface || session.isComposing) return;
    const placed = readSelection(surface);
    const { selection } = read();
    if (placed && isSameSelection(placed, selection)) showMarks(surface, selection);
    else placeSelection(surface, selection);
  };

  surface.addEventListener("beforeinput", onInput, { signal });
  surface.addEventListener("keydown", onKey, { signal });
  surface.addEventListener("compositionstart", () => (session.isComposing = true), { signal });
  surface.addEventListener("compositionend", onCompositionEnd, { signal });
  surface.addEventListener("copy", onCopy, { signal });
  surface.addEventListener("cut", onCopy, { signal });
  surface.addEventListener("mousedown", onPress, { signal });
  surface.addEventListener("dragstart", (event) => event.preventDefault(), { signal });
  surface.addEventListener("focus", onFocus, { signal });
  surface.addEventListener("blur", () => showMarks(surface, undefined), { signal });
  document.addEventListener("selectionchange", onSelection, { signal });
  return () => listening.abort();
}

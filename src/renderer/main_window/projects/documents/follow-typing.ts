import { canOpenAddress, openAddress } from "../../content/links/open-address.ts";
import type { DocumentSession } from "./document-session.ts";
import { lineOf, placeSelection, readRange, readSelection, showMarks } from "./surface-selection.ts";
import {
  isCaret,
  isSameSelection,
  type Range,
  rangeOf,
  replaceRange,
  selectAll,
  textIn,
  type Writing,
} from "./text/lines.ts";
import {
  breakLine,
  dropLeadingMarks,
  indentItems,
  leaveBullet,
  toggleBox,
  toggleMarks,
} from "./text/typing.ts";

/** By the key that puts them around what is selected. */
const MARKS: Readonly<Record<string, string>> = { b: "**", i: "*", e: "`" };
/** What the system's own menus can do to a text. */
const TARGETED_INPUTS: readonly string[] = ["insertReplacementText", "insertFromDrop"];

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
  const replace = (range: Range, text: string, step?: string) =>
    session.edit(replaceRange(session.writing.value.lines, range, text), step);

  const onInput = (event: InputEvent) => {
    const { inputType } = event;
    if (event.isComposing || inputType === "insertCompositionText") return;
    event.preventDefault();
    const writing = read();
    if (inputType === "historyUndo") session.undo();
    else if (inputType === "historyRedo") session.redo();
    else if (inputType === "insertLineBreak") replace(rangeOf(writing.selection), "\n");
    else if (inputType.startsWith("delete")) {
      const unmarked = inputType === "deleteContentBackward" ? dropLeadingMarks(writing) : undefined;
      if (unmarked) session.edit(unmarked);
      else replace(deletedRange(surface, event, writing), "", inputType);
    } else if (inputType.startsWith("insert")) {
      const text = event.dataTransfer?.getData("text/plain") || event.data;
      // Where it is the caret, it lies beside marks that can't be seen.
      const [target] = TARGETED_INPUTS.includes(inputType) ? event.getTargetRanges() : [];
      const range = target ? readRange(surface, target) : rangeOf(writing.selection);
      if (text) replace(range, text, inputType === "insertText" ? "typing" : undefined);
    }
  };

  const onKey = (event: KeyboardEvent) => {
    const writing = read();
    const isCommand = event.ctrlKey || event.metaKey;
    const key = event.key.toLowerCase();
    if (key === "process" || key === "dead") {
      // The browser would join the selected lines by itself.
      if (!isCaret(writing.selection)) replace(rangeOf(writing.selection), "");
      return;
    }
    if (event.isComposing || event.altKey) return;
    if (key === "enter" && !isCommand && !event.shiftKey) session.edit(breakLine(writing));
    else if (key === "tab" && !isCommand) {
      const moved = indentItems(writing, event.shiftKey ? -1 : 1);
      if (!moved) return;
      session.edit(moved);
    } else if (isCommand && key === "enter") session.edit(toggleBox(writing));
    else if (isCommand && key === "a") session.edit({ ...writing, selection: selectAll(writing.lines) });
    else if (isCommand && key === "z" && !event.shiftKey) session.undo();
    else if (isCommand && (key === "y" || key === "z")) session.redo();
    else if (isCommand && !event.shiftKey && key in MARKS) session.edit(toggleMarks(writing, MARKS[key]!));
    else return;
    event.preventDefault();
    event.stopPropagation();
  };

  const onCompositionEnd = () => {
    session.isComposing = false;
    const { lines, selection } = read();
    const { line } = selection.focus;
    const { drawing = 0, ...written } = lines[line]!;
    const text = surface.children[line]?.textContent ?? "";
    session.edit(
      { lines: lines.with(line, { ...written, text, drawing: drawing + 1 }), selection },
      "typing",
    );
  };

  const copy = (event: ClipboardEvent) => {
    const { lines, selection } = read();
    if (isCaret(selection)) return;
    event.clipboardData?.setData("text/plain", textIn(lines, rangeOf(selection)));
    event.preventDefault();
    if (event.type === "cut") replace(rangeOf(selection), "");
  };

  const onPress = (event: MouseEvent) => {
    const element = event.target as Element;
    const address = element.closest<HTMLElement>("[data-url]")?.dataset.url;
    if (element.closest("[data-look='box']")) session.edit(toggleBox(read(), lineOf(surface, element)));
    else if (address && (event.ctrlKey || event.metaKey) && canOpenAddress(address)) openAddress(address);
    else return;
    event.preventDefault();
  };

  surface.addEventListener("beforeinput", onInput, { signal });
  surface.addEventListener("keydown", onKey, { signal });
  surface.addEventListener("compositionstart", () => (session.isComposing = true), { signal });
  surface.addEventListener("compositionend", onCompositionEnd, { signal });
  surface.addEventListener("copy", copy, { signal });
  surface.addEventListener("cut", copy, { signal });
  surface.addEventListener("mousedown", onPress, { signal });
  surface.addEventListener("dragstart", (event) => event.preventDefault(), { signal });
  surface.addEventListener("blur", () => showMarks(surface, undefined), { signal });
  document.addEventListener(
    "selectionchange",
    () => {
      if (document.activeElement !== surface || session.isComposing) return;
      const placed = readSelection(surface);
      const { selection } = read();
      if (placed && isSameSelection(placed, selection)) showMarks(surface, selection);
      else placeSelection(surface, selection);
    },
    { signal },
  );
  return () => listening.abort();
}

/** From a caret, nothing is deleted beyond its line but the line's end: the marks of other lines can't be seen. */
function deletedRange(surface: HTMLElement, event: InputEvent, { lines, selection }: Writing): Range {
  if (!isCaret(selection)) return rangeOf(selection);
  const { line, column } = selection.focus;
  const { length } = lines[line]!.text;
  const isBackward = /Backward/.test(event.inputType);
  if (isBackward && column === 0) {
    const above = lines[line - 1];
    return above
      ? { start: { line: line - 1, column: above.text.length }, end: selection.focus }
      : rangeOf(selection);
  }
  if (!isBackward && column === length) {
    return lines[line + 1]
      ? { start: selection.focus, end: { line: line + 1, column: 0 } }
      : rangeOf(selection);
  }
  const [target] = event.getTargetRanges();
  if (!target) return rangeOf(selection);
  const { start, end } = readRange(surface, target);
  return {
    start: start.line < line ? { line, column: 0 } : start,
    end: end.line > line ? { line, column: length } : end,
  };
}

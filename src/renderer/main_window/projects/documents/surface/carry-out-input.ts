import type { DocumentSession } from "../document-session.ts";
import { isCaret, type Range, rangeOf, replaceRange, type Writing } from "../text/lines.ts";
import { dropLeadingMarks } from "../text/typing.ts";
import { readRange } from "./surface-selection.ts";

/** What the system's own menus and the mouse put into a text, be it elsewhere than at the caret. */
const TARGETED_INPUTS: readonly string[] = ["insertReplacementText", "insertFromDrop"];

/** Does what the browser is about to do, with our text in place of its own elements. */
export function carryOutInput(
  surface: HTMLElement,
  event: InputEvent,
  writing: Writing,
  session: DocumentSession,
): void {
  const { inputType } = event;
  const { lines, selection } = writing;
  const replace = (range: Range, text: string, step?: string) =>
    session.edit(replaceRange(lines, range, text), step);
  if (inputType === "historyUndo") session.undo();
  else if (inputType === "historyRedo") session.redo();
  else if (inputType === "insertLineBreak") replace(rangeOf(selection), "\n");
  else if (inputType.startsWith("delete")) {
    const unmarked = inputType === "deleteContentBackward" ? dropLeadingMarks(writing) : undefined;
    if (unmarked) session.edit(unmarked);
    else replace(deletedRange(surface, event, writing), "", inputType);
  } else if (inputType.startsWith("insert")) {
    const text = event.dataTransfer?.getData("text/plain") || event.data;
    const [target] = TARGETED_INPUTS.includes(inputType) ? event.getTargetRanges() : [];
    const range = target ? readRange(surface, target) : rangeOf(selection);
    if (text) replace(range, text, inputType === "insertText" ? "typing" : undefined);
  }
}

/** From a caret, nothing is deleted beyond its line but the line's end: the marks of other lines can't be seen. */
function deletedRange(surface: HTMLElement, event: InputEvent, { lines, selection }: Writing): Range {
  const range = rangeOf(selection);
  if (!isCaret(selection)) return range;
  const caret = selection.focus;
  const { line, column } = caret;
  const { length } = lines[line]!.text;
  const isBackward = event.inputType.endsWith("Backward");
  if (isBackward && column === 0) {
    const above = lines[line - 1];
    return above ? { start: { line: line - 1, column: above.text.length }, end: caret } : range;
  }
  if (!isBackward && column === length) {
    return lines[line + 1] ? { start: caret, end: { line: line + 1, column: 0 } } : range;
  }
  const [target] = event.getTargetRanges();
  if (!target) return range;
  const { start, end } = readRange(surface, target);
  return {
    start: start.line < line ? { line, column: 0 } : start,
    end: end.line > line ? { line, column: length } : end,
  };
}

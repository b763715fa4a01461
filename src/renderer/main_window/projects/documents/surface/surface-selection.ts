/*
 * Turns the browser's selection into line and column positions and back. Reading counts the
 * characters between the start of a line's element and the DOM point; placing walks the line's
 * text nodes until that count is used up. Both need the surface's children to match the lines in
 * order and in text.
 */
import { type Position, type Range, rangeOf, type Selection } from "../text/lines.ts";

// The surface holds one element for each line, and these hold all of the line's text.

export function readSelection(surface: HTMLElement): Selection | undefined {
  const selection = getSelection();
  const { anchorNode, focusNode } = selection ?? {};
  if (
    !selection ||
    !anchorNode ||
    !focusNode ||
    !surface.contains(anchorNode) ||
    !surface.contains(focusNode)
  ) {
    return undefined;
  }
  return {
    anchor: toPosition(surface, anchorNode, selection.anchorOffset),
    focus: toPosition(surface, focusNode, selection.focusOffset),
  };
}

export const readRange = (surface: HTMLElement, range: StaticRange): Range => ({
  start: toPosition(surface, range.startContainer, range.startOffset),
  end: toPosition(surface, range.endContainer, range.endOffset),
});

export function placeSelection(surface: HTMLElement, selection: Selection): void {
  showMarks(surface, selection);
  const anchor = toPlace(surface, selection.anchor);
  const focus = toPlace(surface, selection.focus);
  // Anchor and focus are passed as they are, so a selection made backwards stays backwards.
  getSelection()?.setBaseAndExtent(...anchor, ...focus);
  const { focusNode } = getSelection() ?? {};
  const element = focusNode instanceof Element ? focusNode : focusNode?.parentElement;
  element?.scrollIntoView({ block: "nearest" });
}

/** Markup is only seen where somebody writes. */
export function showMarks(surface: HTMLElement, selection: Selection | undefined): void {
  // Without a selection the range runs from 0 to -1: old marks are cleared and the loop sets none.
  const { start, end } = selection ? rangeOf(selection) : { start: { line: 0 }, end: { line: -1 } };
  for (const shown of surface.querySelectorAll(":scope > [data-active]"))
    shown.removeAttribute("data-active");
  for (let line = start.line; line <= end.line; line += 1) {
    surface.children[line]?.setAttribute("data-active", "");
  }
}

export function lineOf(surface: HTMLElement, node: Node): number {
  let element: Node | null = node;
  // Ends with null, and so -1, for the surface itself or a node outside it.
  while (element && element.parentNode !== surface) element = element.parentNode;
  return element ? [...surface.children].indexOf(element as Element) : -1;
}

function toPosition(surface: HTMLElement, node: Node, offset: number): Position {
  if (node === surface) {
    const isBehindAll = offset >= surface.children.length;
    const line = Math.min(offset, surface.children.length - 1);
    return { line, column: isBehindAll ? (surface.children[line]?.textContent ?? "").length : 0 };
  }
  const line = lineOf(surface, node);
  const before = document.createRange();
  // A range's string holds text alone, so the br of an empty line adds nothing to the column.
  before.setStart(surface.children[line]!, 0);
  before.setEnd(node, offset);
  return { line, column: before.toString().length };
}

function toPlace(surface: HTMLElement, { line, column }: Position): [node: Node, offset: number] {
  const element = surface.children[line]!;
  const texts = document.createTreeWalker(element, NodeFilter.SHOW_TEXT);
  let rest = column;
  let last: [Node, number] = [element, 0];
  while (texts.nextNode()) {
    const { length } = texts.currentNode as Text;
    // At a seam the earlier text wins: in "ab" and "cd", column 2 is the end of "ab", column 3 is
    // offset 1 in "cd". A column past the end falls back to the end of the last text.
    if (rest <= length) return [texts.currentNode, rest];
    rest -= length;
    last = [texts.currentNode, length];
  }
  return last;
}

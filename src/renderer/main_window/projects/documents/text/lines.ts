/** A line of a document. Its key stays with it whatever is written, so that the vault knows its paragraph again. */
export interface Line {
  readonly key: string;
  readonly text: string;
  /** Whether the project's assistant is to follow the paragraph that has this line's key. */
  readonly isInstruction?: true;
  /** Changes when the line has to be drawn anew, because not only we have changed what is on the screen. */
  readonly drawing?: number;
}

export interface Position {
  readonly line: number;
  /** In UTF-16 code units. */
  readonly column: number;
}

export interface Range {
  readonly start: Position;
  readonly end: Position;
}

/** What is selected. The focus is where it grows; without a selection both are the caret. */
export interface Selection {
  readonly anchor: Position;
  readonly focus: Position;
}

/** A text with the place in it where somebody writes. */
export interface Writing {
  readonly lines: readonly Line[];
  readonly selection: Selection;
}

export const createLine = (text: string): Line => ({ key: `project_block_${crypto.randomUUID()}`, text });

/** The same line or paragraph, as an instruction for the assistant or as none. */
export function markAs<Text extends Pick<Line, "isInstruction">>(
  text: Text,
  isInstruction: true | undefined,
): Text {
  if (text.isInstruction === isInstruction) return text;
  const { isInstruction: _former, ...bare } = text;
  return { ...bare, ...(isInstruction && { isInstruction }) } as Text;
}

export const caretAt = (line: number, column: number): Selection => {
  const position = { line, column };
  return { anchor: position, focus: position };
};

export const selectAll = (lines: readonly Line[]): Selection => ({
  anchor: { line: 0, column: 0 },
  focus: { line: lines.length - 1, column: lines.at(-1)!.text.length },
});

export function rangeOf({ anchor, focus }: Selection): Range {
  const isForward = anchor.line - focus.line || anchor.column - focus.column;
  return isForward <= 0 ? { start: anchor, end: focus } : { start: focus, end: anchor };
}

export const isCaret = ({ anchor, focus }: Selection): boolean => isSamePosition(anchor, focus);

export const isSameSelection = (one: Selection, other: Selection): boolean =>
  isSamePosition(one.anchor, other.anchor) && isSamePosition(one.focus, other.focus);

const isSamePosition = (one: Position, other: Position): boolean =>
  one.line === other.line && one.column === other.column;

/** Puts a text in the place of another one, with the caret behind it. */
export function replaceRange(lines: readonly Line[], { start, end }: Range, text: string): Writing {
  const first = lines[start.line]!;
  const last = lines[end.line]!;
  const rest = last.text.slice(end.column);
  const texts = text.replace(/\r\n?/g, "\n").split("\n");
  const column = texts.at(-1)!.length + (texts.length === 1 ? start.column : 0);
  texts[0] = first.text.slice(0, start.column) + texts[0];
  texts[texts.length - 1] += rest;
  // Lines that are written above a paragraph don't take its place.
  const heir = texts.length > 1 && !texts[0] && texts.at(-1) ? texts.length - 1 : 0;
  const written = texts.map((each, index) => {
    if (index === heir) return { ...first, text: each };
    // Of an instruction that becomes two paragraphs, both are to be followed. Quotes and tables stay one.
    const isSplitOff = index === texts.length - 1 && rest.trim() && !/^\s*[>|]/.test(each);
    return markAs(createLine(each), isSplitOff ? last.isInstruction : undefined);
  });
  return {
    lines: lines.toSpliced(start.line, end.line - start.line + 1, ...written),
    selection: caretAt(start.line + texts.length - 1, column),
  };
}

export function textIn(lines: readonly Line[], { start, end }: Range): string {
  const texts = lines.slice(start.line, end.line + 1).map(({ text }) => text);
  texts[texts.length - 1] = texts.at(-1)!.slice(0, end.column);
  texts[0] = texts[0]!.slice(start.column);
  return texts.join("\n");
}

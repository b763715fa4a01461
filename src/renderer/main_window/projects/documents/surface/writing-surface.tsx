import { memo, useEffect, useLayoutEffect, useRef } from "react";
import { useStore } from "../../../bridge/store.ts";
import { onceFocusReturned } from "../../../primitives/once-focus-returned.ts";
import type { DocumentSession } from "../document-session.ts";
import { type CodePart, describeLine, findCode } from "../text/line-look.ts";
import type { Line } from "../text/lines.ts";
import { followTyping } from "./follow-typing.ts";
import { placeSelection } from "./surface-selection.ts";
import { useSoughtLine } from "./use-sought-line.ts";
import "../documents.css";

interface WritingSurfaceProps {
  readonly session: DocumentSession;
  /** What is written here: "Document". */
  readonly label: string;
  /** Whether somebody has just made it, to write in it. */
  readonly isNew: boolean;
}

/** A text that looks as its markdown says while it is written. */
export function WritingSurface({ session, label, isNew }: WritingSurfaceProps) {
  const writing = useStore(session.writing);
  const surface = useRef<HTMLDivElement>(null);
  useEffect(() => followTyping(surface.current!, session), [session]);
  useEffect(() => {
    if (isNew) onceFocusReturned(() => surface.current?.focus());
  }, [isNew]);
  useLayoutEffect(() => {
    if (document.activeElement === surface.current) placeSelection(surface.current!, writing.selection);
  }, [writing]);
  const { lines } = writing;
  useSoughtLine(surface, lines);
  const isEmpty = lines.length === 1 && !lines[0]!.text;
  return (
    // biome-ignore lint/a11y/useSemanticElements: a text area can't show headings
    <div
      ref={surface}
      role="textbox"
      aria-multiline
      aria-label={label}
      aria-placeholder="Write here. # begins a heading, - a list, - [ ] a task, > a quote."
      tabIndex={0}
      contentEditable="plaintext-only"
      suppressContentEditableWarning
      className="writing"
      data-empty={isEmpty || undefined}
    >
      {cutIntoParts(lines).map((part) => (
        <WrittenPart key={part.lines[0]!.key} {...part} />
      ))}
    </div>
  );
}

interface Part {
  readonly lines: readonly Line[];
  readonly code: readonly (CodePart | undefined)[];
}

/**
 * With each key that is pressed, only the part in which that was is drawn. Where a part begins hangs on the line's own
 * key, so that all other parts stay the same.
 */
function cutIntoParts(lines: readonly Line[]): Part[] {
  const code = findCode(lines);
  const beginnings = lines.flatMap(({ key }, index) => (index === 0 || key.endsWith("0") ? index : []));
  return beginnings.map((begin, index) => ({
    lines: lines.slice(begin, beginnings[index + 1]),
    code: code.slice(begin, beginnings[index + 1]),
  }));
}

const isSamePart = (one: Part, other: Part): boolean =>
  one.lines.length === other.lines.length &&
  one.lines.every((line, index) => line === other.lines[index] && one.code[index] === other.code[index]);

const WrittenPart = memo(function WrittenPart({ lines, code }: Part) {
  return lines.map(({ key, text, isInstruction, drawing = 0 }, index) => (
    <WrittenLine key={`${key} ${drawing}`} text={text} code={code[index]} isInstruction={isInstruction} />
  ));
}, isSamePart);

interface WrittenLineProps extends Pick<Line, "text" | "isInstruction"> {
  readonly code: CodePart | undefined;
}

const WrittenLine = memo(function WrittenLine({ text, code, isInstruction }: WrittenLineProps) {
  const { kind, level, isDone, pieces } = describeLine(text, code);
  return (
    <div
      dir="auto"
      data-kind={kind}
      data-level={level}
      data-done={isDone}
      data-edge={isInstruction && "Instruction"}
    >
      {pieces.map(({ text: shown, isMark, look, url }, index) => (
        <span
          // biome-ignore lint/suspicious/noArrayIndexKey: pieces have nothing else to be known by
          key={index}
          data-mark={isMark}
          data-look={look}
          data-url={url}
          title={url && `${url}\nCtrl+click or Ctrl+Enter opens it`}
        >
          {shown}
        </span>
      ))}
      {!text && <br />}
    </div>
  );
});

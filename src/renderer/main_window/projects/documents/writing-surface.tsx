/*
 * Draws the lines of a session as editable elements and puts the selection back after each change.
 * The session's store holds the text: followTyping connects the element with the session, a new
 * writing in the store renders the lines again, and the layout effect then places the selection.
 * The key of a line joins its own key with its drawing number, so a changed number makes React
 * build that line's elements anew.
 */
import { memo, useEffect, useLayoutEffect, useRef } from "react";
import { useStore } from "../../bridge/store.ts";
import type { DocumentSession } from "./document-session.ts";
import { followTyping } from "./follow-typing.ts";
import { placeSelection } from "./surface-selection.ts";
import { type CodePart, describeLine, findCode } from "./text/line-look.ts";
import "./documents.css";

interface WritingSurfaceProps {
  readonly session: DocumentSession;
  /** What is written here: "Document". */
  readonly label: string;
}

/** A text that looks as its markdown says while it is written. */
export function WritingSurface({ session, label }: WritingSurfaceProps) {
  const writing = useStore(session.writing);
  const surface = useRef<HTMLDivElement>(null);
  useEffect(() => followTyping(surface.current!, session), [session]);
  // Runs after React has changed the elements and before the browser paints, so the caret isn't
  // seen in a wrong place. Without focus the selection is left alone, as the user may be writing
  // elsewhere.
  useLayoutEffect(() => {
    if (document.activeElement === surface.current) placeSelection(surface.current!, writing.selection);
  }, [writing]);
  const { lines } = writing;
  const code = findCode(lines);
  // One line without text counts as empty. Below, false becomes undefined, because React would
  // write a false data attribute out as "false".
  const isEmpty = lines.length === 1 && !lines[0]!.text;
  return (
    // biome-ignore lint/a11y/useSemanticElements: a text area can't show headings
    <div
      ref={surface}
      role="textbox"
      aria-multiline
      aria-label={label}
      aria-placeholder="Write something"
      tabIndex={0}
      contentEditable
      suppressContentEditableWarning
      spellCheck
      className="writing"
      data-empty={isEmpty || undefined}
    >
      {lines.map(({ key, text, drawing = 0 }, index) => (
        <WrittenLine key={`${key} ${drawing}`} text={text} code={code[index]} />
      ))}
    </div>
  );
}

/**
 * With memo, a line is drawn again only when its text or its code part changes, not at each key
 * pressed in another line. An empty line gets a break, which gives it height and a place for the
 * caret.
 */
const WrittenLine = memo(function WrittenLine({ text, code }: { text: string; code: CodePart | undefined }) {
  const { kind, level, isDone, pieces } = describeLine(text, code);
  return (
    <div data-kind={kind} data-level={level} data-done={isDone}>
      {pieces.map(({ text: shown, isMark, look, url }, index) => (
        <span
          // biome-ignore lint/suspicious/noArrayIndexKey: pieces have nothing else to be known by
          key={index}
          data-mark={isMark}
          data-look={look}
          data-url={url}
          title={url && `${url}\nCtrl+click opens it`}
        >
          {shown}
        </span>
      ))}
      {!text && <br />}
    </div>
  );
});

import { ChevronRight } from "lucide-react";
import { CitedPagesContext } from "../../content/links/citation.tsx";
import { Attachments } from "../../content/media/attachments.tsx";
import { FileInPlace } from "../../content/media/file-in-place.tsx";
import { formatCount } from "../../formats/numbers.ts";
import { formatClock, formatDay, formatMoment } from "../../formats/times.ts";
import { cx } from "../../primitives/cx.ts";
import { CalendarSpan } from "../calendar/calendar-span.tsx";
import { EventCard } from "../calendar/event-card.tsx";
import { ContactFacts, ContactHeader, ContactLine } from "../contacts/contact-card.tsx";
import { FolderLinks } from "../folder-links.tsx";
import { MailHeader } from "../mail/mail-header.tsx";
import { AfterMessage, BeforeMessage } from "../messages/notes-on-message.tsx";
import { LinkedReferences } from "../notes/linked-references.tsx";
import { NoteFactsLine } from "../notes/note-facts-line.tsx";
import { type Asides, isFoldable, type PlacedRow, showsText, sourcesBelow } from "./arrange-rows.ts";
import { Bookmark } from "./bookmark.tsx";
import { BranchStepper } from "./branch-stepper.tsx";
import { CitedWorkTitle } from "./cited-work.tsx";
import type { DocumentRow } from "./document-row.ts";
import { indentationOf } from "./indentation.ts";
import { LongContent, type OpenedPart } from "./long-content.tsx";
import { SourceList } from "./source-list.tsx";
import { ThreadAround } from "./thread-around.tsx";

interface DocumentBlockProps {
  readonly place: PlacedRow;
  readonly highlight: string;
  readonly isMarked: boolean;
  /** The reader was led to it. */
  readonly isSought: boolean;
  readonly openedParts: Map<number, OpenedPart>;
  readonly onToggle: (place: PlacedRow) => void;
  readonly onChangeBranch: (from: PlacedRow, turnId: number) => void;
}

/** One block of a document, with what has to stand around it. */
export function DocumentBlock(props: DocumentBlockProps) {
  const { place } = props;
  return (
    <>
      <BlockItself {...props} />
      {place.row.unreadLines.map((line) => (
        <p key={line} className="py-1.5 text-sm text-text-secondary" style={indentationOf(place)}>
          {line}
        </p>
      ))}
    </>
  );
}

function BlockItself(props: DocumentBlockProps) {
  const { place } = props;
  const { row } = place;
  if (row.mail) return <MailHeader row={row} mail={row.mail} />;
  if (row.bookmark) return <Bookmark row={row} address={row.bookmark} />;
  if (row.contact && row.depth === 0) return <ContactHeader row={row} contact={row.contact} />;
  if (row.contact) {
    return (
      <>
        <TextBlock {...props} />
        <div className="text-sm empty:hidden" style={indentationOf(place)}>
          <ContactFacts contact={row.contact} />
        </div>
      </>
    );
  }
  if (row.contactDetail) return <ContactLine detail={row.contactDetail} isMarked={props.isMarked} />;
  if (row.event) {
    return <EventCard row={row} event={row.event} newMonth={place.newMonth} isMarked={props.isMarked} />;
  }
  if (row.work) return <CitedWorkTitle row={row} work={row.work} />;
  const isTitle = place.hasChildren || row.isContainer || row.fileInPlace !== null || row.isOutlinePage;
  if (row.depth === 0 && isTitle) return <Title place={place} />;
  if (!row.isPost) return <TextBlock {...props} />;
  return (
    <ThreadAround row={row}>
      <TextBlock {...props} />
    </ThreadAround>
  );
}

function TextBlock({ place, isMarked, onToggle, onChangeBranch, ...ofText }: DocumentBlockProps) {
  const { row, asides, turn, isOpen } = place;
  const isQuestion = turn?.speaker?.side === "self";
  const isFirst = turn === row;
  const isShown = !row.aside || isOpen;
  const sources = sourcesBelow(place);
  return (
    <div className="group/block relative" style={indentationOf(place)}>
      {place.newPage && (
        <p className="pt-6 pb-1 text-xs text-text-tertiary tabular-nums">Page {formatCount(place.newPage)}</p>
      )}
      {isFoldable(place) && !place.repeatsTitle && <FoldButton place={place} onToggle={onToggle} />}
      {place.hasSpeaker && (
        <div className="flex items-center justify-between gap-2 pt-7 pb-1.5">
          <SpeakerLine place={place} />
          {place.fork && (
            <BranchStepper fork={place.fork} onChoose={(turnId) => onChangeBranch(place, turnId)} />
          )}
        </div>
      )}
      {asides?.head === place && (
        <div
          className={cx(isQuestion && `flow-root ${QUESTION}`)}
          data-last={(place.isTurnEnd && !isOpen) || undefined}
        >
          <AsidesLine asides={asides} onToggle={() => onToggle(place)} />
        </div>
      )}
      {isShown && (
        <div
          className={cx(isQuestion && QUESTION, place.isQuiet && "text-sm text-text-secondary")}
          data-first={isFirst || undefined}
          data-last={place.isTurnEnd || undefined}
        >
          {asides !== null && asides.count > 1 && (
            <p className="pt-2 text-xs font-medium text-text-tertiary">{row.aside}</p>
          )}
          {row.speaker && <BeforeMessage speaker={row.speaker} datastoreId={row.datastoreId} />}
          {row.attachments.length > 0 && (
            <div className="py-1.5">
              <Attachments files={row.attachments} />
            </div>
          )}
          {showsText(place) && (
            <div className={isFirst ? "pt-1" : spaceAround(place)}>
              <div
                className={cx(
                  "-mx-2 rounded-md px-2 transition-colors duration-500",
                  !place.hasSpeaker && CURRENT,
                  isMarked && "bg-highlight/45",
                  row.isInOutline && OUTLINE_DOT,
                )}
              >
                <CitedPagesContext value={(turn ?? row).sources.byKey}>
                  <LongContent row={row} {...ofText} />
                </CitedPagesContext>
              </div>
            </div>
          )}
          {row.speaker && <AfterMessage speaker={row.speaker} />}
          {sources && <SourceList sources={sources} title={row.aside ? undefined : "Sources"} />}
        </div>
      )}
    </div>
  );
}

const OUTLINE_DOT =
  "relative before:absolute before:top-[0.65em] before:-left-1.5 before:size-1 before:rounded-full before:bg-text-tertiary";

/** The blocks of a question lie on one surface. */
const QUESTION =
  "-mx-4 bg-surface-2 px-4 data-first:rounded-t-xl data-first:pt-2.5 data-last:rounded-b-xl data-last:pb-3";

/** In the margin; it shows itself when it is near, or when something is closed. */
function FoldButton({ place, onToggle }: Pick<DocumentBlockProps, "place" | "onToggle">) {
  const { isOpen } = place;
  return (
    <button
      type="button"
      // The arrow keys do the same, and a document has thousands of them.
      tabIndex={-1}
      aria-expanded={isOpen}
      aria-label={isOpen ? "Close this part" : "Open this part"}
      onClick={() => onToggle(place)}
      className={cx(
        "absolute bottom-1 -left-7.5 flex size-5 items-center justify-center rounded text-text-tertiary transition-opacity hover:bg-surface-2 hover:text-text-primary",
        isOpen && "opacity-0 group-hover/block:opacity-100",
      )}
    >
      <ChevronRight aria-hidden className={cx("size-3.5 transition-transform", isOpen && "rotate-90")} />
    </button>
  );
}

/** Where the keys have led. */
const CURRENT =
  "rounded-xs outline-offset-2 outline-focus group-focus-visible/text:group-data-current/row:outline-2";

/** "Jun 12, 2014", and when it was changed if that was on another day. */
function describeDays({ time, changedAt }: DocumentRow): string {
  const [written, changed] = [time, changedAt].map((each) => (each === null ? "" : formatDay(each)));
  return [written, changed !== written && changed && `changed ${changed}`].filter(Boolean).join(", ");
}

function Title({ place: { row, hasChildren } }: { place: PlacedRow }) {
  return (
    <header className="pt-3 pb-1">
      <h2 className="text-2xl font-semibold tracking-tight wrap-anywhere">{row.source}</h2>
      {row.isCalendar ? (
        <p className="mt-1 text-sm text-text-tertiary">
          <CalendarSpan id={row.id} />
        </p>
      ) : (
        <p className="mt-1 text-sm text-text-tertiary empty:hidden">{describeDays(row)}</p>
      )}
      {row.isEntry && <FolderLinks row={row} />}
      {row.noteFacts && <NoteFactsLine facts={row.noteFacts} />}
      {row.isOutlinePage && <LinkedReferences id={row.id} name={row.source} isOpen={!hasChildren} />}
      {row.isContainer && !hasChildren && (
        <p className="mt-3 text-sm text-text-secondary">There is nothing in it.</p>
      )}
      {row.isLocked && (
        <p className="mt-3 text-sm text-text-secondary">
          This was locked when it was imported. To bring its text, remove the lock in its source and import it
          again.
        </p>
      )}
      {row.attachments.length > 0 && (
        <div className="pt-4 pb-1">
          <Attachments files={row.attachments} />
        </div>
      )}
      {row.fileInPlace && (
        <div className="pt-4 pb-1">
          <FileInPlace blockId={row.id} {...row.fileInPlace} />
        </div>
      )}
    </header>
  );
}

function SpeakerLine({ place: { row, hasDate, isAnotherAnswer } }: { place: PlacedRow }) {
  const { time, speaker, moment } = row;
  return (
    <h3 className="flex items-baseline gap-2 text-sm font-semibold">
      <span className={CURRENT}>{speaker!.name}</span>
      <span className="flex gap-2 text-xs font-normal text-text-tertiary">
        {speaker!.model && <span>{speaker!.model}</span>}
        {moment && <span className="tabular-nums">{moment}</span>}
        {time !== null && !moment && (
          <time dateTime={new Date(time).toISOString()} title={formatMoment(time)}>
            {hasDate && `${formatDay(time)}, `}
            {formatClock(time)}
          </time>
        )}
        {isAnotherAnswer && <span>Another answer</span>}
      </span>
    </h3>
  );
}

function AsidesLine({ asides: { head, names, count }, onToggle }: { asides: Asides; onToggle: () => void }) {
  const { isOpen, hasSpeaker } = head;
  return (
    <button
      type="button"
      aria-expanded={isOpen}
      onClick={onToggle}
      className={cx(
        "my-1 -ml-1 flex items-center gap-1 rounded py-0.5 pr-1 text-sm text-text-tertiary hover:text-text-primary",
        !hasSpeaker && CURRENT,
      )}
    >
      <ChevronRight aria-hidden className={cx("size-3.5 transition-transform", isOpen && "rotate-90")} />
      {[...names].map((name, index) => (index === 0 ? name : `, ${name[0]!.toLowerCase()}${name.slice(1)}`))}
      {count > 1 && ` · ${count} steps`}
    </button>
  );
}

/** They interrupt the text. */
const BROAD_TYPES: ReadonlySet<string> = new Set([
  "code",
  "table",
  "blockquote",
  "callout",
  "thematicBreak",
  "frontmatter",
]);

function spaceAround({ row: { textType, isApart }, turn }: PlacedRow): string {
  // An answer may begin with one.
  if (textType === "heading") return turn && !isApart ? "pt-2" : "pt-6";
  if (BROAD_TYPES.has(textType)) return "pt-3 pb-1.5";
  return isApart ? "pt-3" : "pt-1";
}

import { ChevronRight } from "lucide-react";
import { BlockContent } from "../../content/block-content.tsx";
import { formatClock, formatDay, formatMoment } from "../../formats/times.ts";
import { cx } from "../../primitives/cx.ts";
import { type Asides, type PlacedRow, showsText } from "./arrange-rows.ts";
import { LongContent } from "./long-content.tsx";

interface DocumentBlockProps {
  readonly place: PlacedRow;
  readonly highlight: string;
  readonly isMarked: boolean;
  readonly onToggle: (place: PlacedRow) => void;
}

/** One block of a document, with what has to stand before it. */
export function DocumentBlock({ place, highlight, isMarked, onToggle }: DocumentBlockProps) {
  const { row, asides, turn, indent, isOpen } = place;
  if (row.depth === 0 && place.hasChildren) return <Title place={place} />;
  const isQuestion = turn?.speaker?.side === "self";
  const isFirst = turn === row;
  const isShown = !row.aside || isOpen;
  return (
    <div style={{ paddingLeft: `${indent * 1.5}rem` }}>
      {place.hasSpeaker && <SpeakerLine place={place} />}
      {asides?.head === place && <AsidesLine asides={asides} onToggle={() => onToggle(place)} />}
      {isShown && (
        <div
          className={cx(isQuestion && QUESTION, place.isQuiet && "text-sm text-text-secondary")}
          data-first={isFirst || undefined}
          data-last={place.isTurnEnd || undefined}
        >
          {asides !== null && asides.count > 1 && (
            <p className="pt-2 text-xs font-medium text-text-tertiary">{row.aside}</p>
          )}
          {showsText(place) ? (
            <div className={isFirst ? undefined : spaceBefore(place)}>
              <div
                className={cx(
                  "-mx-2 rounded-md px-2 transition-colors duration-500",
                  isMarked && "bg-highlight/45",
                )}
              >
                <LongContent row={row} highlight={highlight} />
              </div>
            </div>
          ) : (
            row.attachments && <BlockContent content={row.attachments} />
          )}
        </div>
      )}
    </div>
  );
}

/** The blocks of a question lie on one surface. */
const QUESTION =
  "-mx-4 bg-surface-2 px-4 data-first:rounded-t-xl data-first:pt-2.5 data-last:rounded-b-xl data-last:pb-2.5";

function Title({ place: { row } }: { place: PlacedRow }) {
  return (
    <header className="pt-3 pb-1">
      <h2 className="text-2xl font-semibold tracking-tight">{row.source}</h2>
      {row.time !== null && <p className="mt-1 text-sm text-text-tertiary">{formatDay(row.time)}</p>}
    </header>
  );
}

function SpeakerLine({ place: { row, hasDate, isAnotherAnswer } }: { place: PlacedRow }) {
  const { time, speaker } = row;
  return (
    <h3 className="flex items-baseline gap-2 pt-7 pb-1.5 text-sm font-semibold">
      {speaker!.name}
      <span className="flex gap-2 text-xs font-normal text-text-tertiary">
        {speaker!.model && <span>{speaker!.model}</span>}
        {time !== null && (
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

function AsidesLine({ asides, onToggle }: { asides: Asides; onToggle: () => void }) {
  const { isOpen } = asides.head;
  return (
    <button
      type="button"
      aria-expanded={isOpen}
      onClick={onToggle}
      className="my-1 -ml-1 flex items-center gap-1 rounded py-0.5 pr-1 text-sm text-text-tertiary hover:text-text-primary"
    >
      <ChevronRight aria-hidden className={cx("size-3.5 transition-transform", isOpen && "rotate-90")} />
      {[...asides.names].map((name, index) =>
        index === 0 ? name : `, ${name[0]!.toLowerCase()}${name.slice(1)}`,
      )}
      {asides.count > 1 && ` · ${asides.count} steps`}
    </button>
  );
}

function spaceBefore({ row }: PlacedRow): string {
  if (row.textType === "heading") return "pt-5";
  return row.isApart ? "pt-2.5" : "pt-1";
}

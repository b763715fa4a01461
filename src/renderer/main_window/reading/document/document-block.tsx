import { ChevronRight } from "lucide-react";
import { BlockContent } from "../../content/block-content.tsx";
import { formatClock, formatDay, formatMoment } from "../../formats/times.ts";
import { cx } from "../../primitives/cx.ts";
import { type PlacedRow, showsText } from "./arrange-rows.ts";

interface DocumentBlockProps {
  readonly place: PlacedRow;
  readonly highlight: string;
  readonly onToggle: (place: PlacedRow) => void;
}

/** One block of a document, with what has to stand before it. */
export function DocumentBlock({ place, highlight, onToggle }: DocumentBlockProps) {
  const { row, asides, turn, indent } = place;
  const isQuestion = turn?.row.speaker?.side === "self";
  const isAside = row.aside !== null || turn?.row.id !== place.turn?.row.id;
  return (
    <div style={{ paddingLeft: `${indent * 1.5}rem` }}>
      {place.hasSpeaker && <SpeakerLine place={place} />}
      {asides && (
        <button
          type="button"
          aria-expanded={place.isOpen}
          onClick={() => onToggle(place)}
          className="mt-3 flex items-center gap-1.5 rounded text-sm text-text-tertiary hover:text-text-primary"
        >
          <ChevronRight
            aria-hidden
            className={cx("size-3.5 transition-transform", place.isOpen && "rotate-90")}
          />
          {asides.names.join(", ")}
          {asides.count > 1 && ` · ${asides.count} steps`}
        </button>
      )}
      {(!row.aside || place.isOpen) && (
        <div className={cx(isQuestion && "bg-surface-2", isAside && "text-sm text-text-secondary")}>
          {showsText(place) ? (
            <div className={spaceBefore(place)}>
              <BlockContent content={row.content} highlight={highlight} />
            </div>
          ) : (
            row.attachments && <BlockContent content={row.attachments} />
          )}
        </div>
      )}
    </div>
  );
}

function SpeakerLine({ place: { row, isAnotherAnswer } }: { place: PlacedRow }) {
  return (
    <h2 className="flex items-baseline gap-2 pt-7 pb-1.5 text-sm font-semibold">
      {row.speaker!.name}
      {isAnotherAnswer && <span className="font-normal text-text-tertiary">Another answer</span>}
      {row.time !== null && (
        <time
          dateTime={new Date(row.time).toISOString()}
          title={formatMoment(row.time)}
          className="text-xs font-normal text-text-tertiary"
        >
          {formatDay(row.time)}, {formatClock(row.time)}
        </time>
      )}
    </h2>
  );
}

function spaceBefore({ row }: PlacedRow): string {
  if (row.textType === "heading") return "pt-5";
  return row.isApart ? "pt-2.5" : "pt-1";
}

/*
 * Shows a calendar event as a heading with a list of details below it. `listEventLines` turns the
 * event into lines, and `Line` decides for each whether its name is seen and whether its text is a
 * link. A description takes a path of its own: it is parsed into content and drawn by
 * `BlockContent`.
 */
import { useMemo } from "react";
import type { CalendarEvent } from "../../../../../shared/calendar/calendar-event.ts";
import { type EventLine, listEventLines } from "../../../../../shared/calendar/list-event-lines.ts";
import { readDescription } from "../../../../../shared/calendar/read-description.ts";
import { BlockContent } from "../../content/block-content.tsx";
import { withoutOverrides } from "../../content/content-tree.ts";
import { AddressLink } from "../../content/links/address-link.tsx";
import { formatMonth } from "../../formats/times.ts";
import { cx } from "../../primitives/cx.ts";
import type { DocumentRow } from "../document/document-row.ts";
import { writeTimeWithZone } from "./event-time.ts";
import { parsePage } from "./parse-page.ts";

/** Their texts say what they tell. */
const NAMELESS: readonly string[] = ["", "When", "Repeats"];

interface EventCardProps {
  readonly row: DocumentRow;
  /**
   * The lines are computed anew when this is another object, even one with equal content, so it
   * should stay the same between renders.
   */
  readonly event: CalendarEvent;
  /** It stands below, as the first event of it. */
  readonly newMonth: Date | null;
  readonly isMarked: boolean;
}

/** An event as its calendar shows it: when and where it is, and who comes. */
export function EventCard({ row, event, newMonth, isMarked }: EventCardProps) {
  // The fallback comes after the clean-up, so a title that is blank, or of which
  // `withoutOverrides` leaves nothing, also reads "Untitled event".
  const title = withoutOverrides(row.source.trim()) || "Untitled event";
  // A nested event is an h4 so that it ranks below the h3 of its month.
  const Heading = row.depth === 0 ? "h2" : "h4";
  // A long series has thousands of them.
  const lines = useMemo(() => listEventLines(event, writeTimeWithZone), [event]);
  return (
    <>
      {newMonth && (
        <h3 className="pt-7 pb-1 text-sm font-medium text-text-tertiary">{formatMonth(newMonth)}</h3>
      )}
      <article
        className={cx(
          "-mx-2 rounded-md px-2 pt-3 pb-2 transition-colors duration-500",
          isMarked && "bg-highlight/45",
        )}
      >
        <Heading
          dir="auto"
          className={cx("font-semibold wrap-anywhere", row.depth === 0 && "text-2xl tracking-tight")}
        >
          {title}
        </Heading>
        <dl className="mt-1 grid grid-cols-[auto_1fr] gap-x-4 gap-y-0.5 text-sm empty:hidden">
          {lines.map((line, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: several dates may have the same link
            <Line key={index} {...line} />
          ))}
        </dl>
      </article>
    </>
  );
}

/**
 * A "When" line keeps its name for screen readers only, and its text spans both columns. An empty
 * name gives no `dt` at all, and any name outside `NAMELESS` is shown in the first column.
 */
function Line({ name, text, address, description }: EventLine) {
  const hasName = !NAMELESS.includes(name);
  const shown = withoutOverrides(text);
  return (
    <>
      {name && <dt className={hasName ? "text-text-tertiary" : "sr-only"}>{name}</dt>}
      {text && (
        <dd dir="auto" className={cx("wrap-anywhere", !hasName && "col-span-2 text-text-secondary")}>
          {address ? (
            <AddressLink url={address} className="text-accent-primary hover:underline">
              {shown}
            </AddressLink>
          ) : (
            shown
          )}
        </dd>
      )}
      {description && (
        <dd className="col-span-2 my-2 text-base">
          <Description>{description}</Description>
        </dd>
      )}
    </>
  );
}

function Description({ children }: { readonly children: string }) {
  // Parsed again only when the text changes, not whenever the card is redrawn, for instance as its
  // mark comes or goes.
  const content = useMemo(() => readDescription(children, parsePage), [children]);
  return <BlockContent content={content} />;
}

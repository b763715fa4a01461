import { type ReactNode, useMemo } from "react";
import type { CalendarEvent } from "../../../../../shared/calendar/calendar-event.ts";
import { readDescription } from "../../../../../shared/calendar/read-description.ts";
import { BlockContent } from "../../content/block-content.tsx";
import { withoutOverrides } from "../../content/content-tree.ts";
import { AddressLink } from "../../content/links/address-link.tsx";
import { formatMonth } from "../../formats/times.ts";
import { cx } from "../../primitives/cx.ts";
import type { DocumentRow } from "../document/document-row.ts";
import { writeEventTime, writeTimeInZone } from "./event-time.ts";
import { parsePage } from "./parse-page.ts";

interface EventCardProps {
  readonly row: DocumentRow;
  readonly event: CalendarEvent;
  /** It stands below, as the first event of it. */
  readonly newMonth: Date | null;
  readonly isMarked: boolean;
}

/** An event as its calendar shows it: when and where it is, and who comes. */
export function EventCard({ row, event, newMonth, isMarked }: EventCardProps) {
  const { recurrence, changes, location, organizer, guests, address, attachedPages, description, folder } =
    event;
  const title = withoutOverrides(row.source.trim()) || "Untitled event";
  const inZone = writeTimeInZone(event);
  const Heading = row.depth === 0 ? "h2" : "h4";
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
        <p className="mt-1 text-sm text-text-secondary">
          {writeEventTime(event)}
          {inZone && <span className="text-text-tertiary"> · {inZone}</span>}
        </p>
        {recurrence && <p className="text-sm text-text-secondary">{recurrence}</p>}
        {changes.map(({ start, isAllDay, title: changedTitle }) => (
          <p key={start?.getTime() ?? changedTitle} className="text-sm text-text-tertiary">
            Changed once:{" "}
            {[start && writeEventTime({ start, end: null, isAllDay }), changedTitle]
              .filter(Boolean)
              .join(", ")}
          </p>
        ))}
        <dl className="mt-2 grid grid-cols-[auto_1fr] gap-x-4 gap-y-0.5 text-sm empty:hidden">
          <Fact name="Where">{location}</Fact>
          <Fact name="Invited by">{organizer}</Fact>
          <Fact name="Guests">{guests.join(", ")}</Fact>
          <Fact name="Link">
            {address && (
              <AddressLink url={address} className="text-accent-primary hover:underline">
                {withoutOverrides(address)}
              </AddressLink>
            )}
          </Fact>
          <Fact name="Folder">{folder}</Fact>
          <Fact name="Attached">
            {attachedPages.length > 0 &&
              attachedPages.map(({ address, name }) => (
                <AddressLink
                  key={address}
                  url={address}
                  className="block text-accent-primary hover:underline"
                >
                  {withoutOverrides(name || address)}
                </AddressLink>
              ))}
          </Fact>
        </dl>
        {description && (
          <div className="mt-3">
            <Description>{description}</Description>
          </div>
        )}
      </article>
    </>
  );
}

function Description({ children }: { readonly children: string }) {
  const content = useMemo(() => readDescription(children, parsePage), [children]);
  return <BlockContent content={content} />;
}

function Fact({ name, children }: { readonly name: string; readonly children: ReactNode }) {
  if (!children) return null;
  return (
    <>
      <dt className="text-text-tertiary">{name}</dt>
      <dd dir="auto" className="wrap-anywhere">
        {typeof children === "string" ? withoutOverrides(children) : children}
      </dd>
    </>
  );
}

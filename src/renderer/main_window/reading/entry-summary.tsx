/*
 * Turns an entry of the vault into the title, sender, text, source and time that EntryLines lays
 * out. The second line depends on the entry: a calendar shows its span, an event its time and
 * place, and other entries how they begin.
 */
import { readCalendarEvent } from "../../../../shared/calendar/calendar-event.ts";
import type { UiBlock } from "../../../../shared/data-grid/ui-block.ts";
import { nameSource } from "../../../../shared/reading/name-source.ts";
import { titleOf } from "../../../../shared/reading/title-of.ts";
import { toLocalDay } from "../../../../shared/reading/to-local-day.ts";
import { useDatastores } from "../queries/datastores.ts";
import { DatastoreIcon } from "../sources/datastore-icon.tsx";
import { useCalendarSpan } from "./calendar/calendar-span.tsx";
import { writeWhenAndWhere } from "./calendar/event-time.ts";
import { isCalendar } from "./calendar/is-calendar.ts";
import { EntryLines } from "./entry-lines.tsx";
import { senderOf } from "./sender-of.ts";
import { useBeginning } from "./use-beginning.ts";
import { writtenTime } from "./written-time.ts";

interface EntrySummaryProps {
  readonly entry: UiBlock;
  /** The entries come from several sources. */
  readonly hasSource: boolean;
  /** Milliseconds since the epoch, instead of when it was last written. */
  readonly time?: number | undefined;
  readonly formatTime?: (time: number) => string;
}

/** An entry of the vault as every list shows it, for a row that is 48 pixels high. */
export function EntrySummary({ entry, hasSource, time, formatTime }: EntrySummaryProps) {
  const hasEvents = isCalendar(entry.metadata);
  const event = readCalendarEvent(entry.metadata);
  // Hooks can't be skipped, so undefined is passed where the beginning wouldn't be shown: for
  // calendars, events and blocks that aren't entries.
  const beginning = useBeginning(entry.isEntry && !hasEvents && !event ? entry : undefined);
  const span = useCalendarSpan(hasEvents ? entry._id : undefined);
  const title = titleOf(entry);
  // Without an event this stays empty, and the text falls back to the beginning. For a block that
  // isn't an entry it becomes an empty string, which EntryLines takes as no text at all, not as
  // text still to come.
  const when = event && writeWhenAndWhere(event);
  return (
    <EntryLines
      icon={hasSource && <SourceIcon of={entry} />}
      title={title}
      fullTitle={title}
      from={senderOf(entry) || beginning?.speaker}
      text={hasEvents ? span : (when ?? (entry.isEntry ? beginning?.text : ""))}
      source={hasSource ? nameSource(entry.datastoreName) : undefined}
      time={time ?? toLocalDay(writtenTime(entry).getTime())}
      {...(formatTime && { formatTime })}
    />
  );
}

/** The icon of the source that an entry is from. */
export function SourceIcon({ of }: { of: Pick<UiBlock, "datastoreId" | "datasourceName"> }) {
  // Until the datastores are loaded, or if none has this id, the icon is chosen by the entry's own
  // datasource name.
  const datastore = useDatastores().data?.find(({ _id }) => _id === of.datastoreId);
  return <DatastoreIcon datastore={datastore ?? { datasourceName: of.datasourceName, metadata: null }} />;
}

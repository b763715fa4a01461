/*
 * Lays the pages of `useTimeline` end to end as one list and combines them with what
 * `useSourceState` says of the source at the moment. An event's type picks its icon and words from
 * `EVENT_KINDS`, and its standing picks the mark. A button back needs three things at once: a
 * recorded state, a standing that differs from now, and a source without a state of its own in the
 * way. `useLastChange` reads the same query, so both work from one cached timeline.
 */
import { History } from "lucide-react";
import type { UiDatastore } from "../../../../../shared/data-grid/ui-datastore.ts";
import type { TimelineEvent } from "../../../../main/services/datastore/review/review-records.ts";
import { formatMoment } from "../../formats/times.ts";
import { Button } from "../../primitives/button.tsx";
import { cx } from "../../primitives/cx.ts";
import { Moment } from "../../primitives/moment.tsx";
import { Section } from "../../primitives/section.tsx";
import { Skeleton } from "../../primitives/skeleton.tsx";
import { Problem } from "../../problems/problem.tsx";
import { hrefTo } from "../../routing/route.ts";
import { askToGoBack } from "../source-question.ts";
import { useSourceState } from "../use-source-state.ts";
import { EVENT_KINDS } from "./describe-event.ts";
import { StandingMark } from "./standing-mark.tsx";
import { canReturnTo } from "./standings.ts";
import { useTimeline } from "./timeline.ts";

const ROW =
  "flex min-h-11 flex-wrap items-center gap-x-3 gap-y-1 border-b border-border-subtle py-1.5 last:border-none";

/** The imports and other changes that made the source what it is, latest first, and the way back to each. */
export function SourceHistory({ datastore }: { datastore: UiDatastore }) {
  const history = useTimeline(datastore);
  const state = useSourceState(datastore);
  // The list is also empty while the first page loads or after it failed, which is why the text
  // for an empty history waits for `isSuccess` as well.
  const events = history.data?.pages.flatMap((page) => page.events) ?? [];
  return (
    <Section title="History">
      {history.isPending && <Skeleton className="h-16" />}
      {history.isError && (
        <Problem what="The history could not be read." error={history.error} onRetry={history.refetch} />
      )}
      {history.isSuccess && events.length === 0 && (
        <p className="text-text-tertiary">Imports and updates of this source are listed here.</p>
      )}
      <ol>
        {history.data?.pages[0]?.hasInterruptedChanges && <InterruptedUpdate />}
        {events.map((event) => (
          <Event key={event.eventId} event={event} datastore={datastore} canGoBack={!state} />
        ))}
      </ol>
      {history.hasNextPage && (
        <Button className="mt-2" busy={history.isFetchingNextPage} onClick={() => history.fetchNextPage()}>
          Show earlier ones
        </Button>
      )}
    </Section>
  );
}

/** It has changed texts, but its record comes with the next update. */
function InterruptedUpdate() {
  // This row stands for no event, so it has no key, link, time or button. It borrows the icon of a
  // finished update and comes before the events, as the latest thing that happened.
  const { icon: Icon } = EVENT_KINDS.update;
  return (
    <li className={ROW}>
      <Icon aria-hidden className="size-4 shrink-0 text-text-tertiary" />
      <span className="min-w-0 flex-[1_1_12rem]">Changes of an interrupted update</span>
      <StandingMark standing="current" />
    </li>
  );
}

interface EventProps {
  readonly event: TimelineEvent;
  readonly datastore: UiDatastore;
  /**
   * False while `useSourceState` returns something for the source; then no event offers a way
   * back, whatever its standing.
   */
  readonly canGoBack: boolean;
}

function Event({ event, datastore, canGoBack }: EventProps) {
  // `sequence` and `state` decide different things. Without a `sequence` the words are plain text
  // instead of a link; without a `state` there is no button. An event with `sequence` 4 and
  // `state` null thus has a link but no way back.
  const { eventId, type, ctime, sequence, state, standing } = event;
  const { icon: Icon, describe } = EVENT_KINDS[type];
  const deed = describe(event, datastore.datasourceName);
  return (
    <li className={ROW}>
      <Icon aria-hidden className="size-4 shrink-0 text-text-tertiary" />
      <span className={cx("min-w-0 flex-[1_1_12rem]", standing === "undone" && "text-text-tertiary")}>
        {sequence === null ? (
          deed
        ) : (
          <a
            href={hrefTo(`/sources/${datastore._id}/history/${eventId}`)}
            className="rounded underline decoration-border-strong underline-offset-2 hover:decoration-current"
          >
            {deed}
          </a>
        )}
      </span>
      <StandingMark standing={standing} />
      {state !== null && canReturnTo(event) && canGoBack && (
        <Button
          kind="quiet"
          size="small"
          icon={History}
          aria-label={`Go back to ${formatMoment(ctime)}`}
          onClick={() => askToGoBack(datastore, { sequence: state, ctime })}
        >
          Go back
        </Button>
      )}
      <Moment at={ctime} className="min-w-22 text-right text-text-tertiary" />
    </li>
  );
}

/** When something of the source has changed last, be it only its name. */
export function useLastChange(datastore: UiDatastore): number {
  // Only the first page is looked at, however many are loaded.
  const events = useTimeline(datastore).data?.pages[0]?.events ?? [];
  // Events come latest first, so the first match is the newest. One with counts of 0, 0 and 2
  // matches; one with 0, 0 and 0 is passed over.
  const last = events.find(
    ({ addedBlocks, changedBlocks, deletedBlocks }) => addedBlocks + changedBlocks + deletedBlocks > 0,
  );
  // Without a match the event counts as 0 and the edited time decides.
  return Math.max(Number(datastore.editedTime), last?.ctime ?? 0);
}

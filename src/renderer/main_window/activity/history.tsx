/*
 * Merges three separately paged lists, the recorded events, the changes and the rewinds, into one
 * timeline with the newest first. Each list is freed of duplicates and turned into happenings by
 * itself. The merged one is then cut off at the time down to which all three are loaded, so that
 * no gap shows. Asking for more fetches the next page of the list that sets this limit, which lets
 * the others show more as well.
 */
import { History as HistoryIcon } from "lucide-react";
import { useMemo } from "react";
import type { ActivityFeedEvent } from "../../../main/services/vault/dashboard/dashboard-records.ts";
import { describeGrade } from "../evaluation/describe-grade.ts";
import { ImportButton } from "../imports/import-button.tsx";
import { Button } from "../primitives/button.tsx";
import { EmptyState } from "../primitives/empty-state.tsx";
import { Problem } from "../problems/problem.tsx";
import { useDatastores } from "../queries/datastores.ts";
import { useVault } from "../queries/vault-context.ts";
import { placeOfAbout } from "../reading/place-of-block.ts";
import { goTo, hrefTo } from "../routing/route.ts";
import { useTaskNames } from "../settings/schedules/use-task-names.ts";
import type { ActivityFilters } from "./activity-filters.ts";
import { activityKindOf, describeRewind, nameSubject } from "./describe-activity.ts";
import { describeChange } from "./describe-change.ts";
import { type Happening, Timeline } from "./timeline.tsx";
import { TimelineSkeleton } from "./timeline-skeleton.tsx";
import { useChanges, useRecord, useRewinds } from "./use-history.ts";

export function History({ filters }: { filters: ActivityFilters }) {
  const record = useRecord(filters);
  const changes = useChanges(filters);
  const rewinds = useRewinds(filters);
  const { data: datastores, error: sourcesError } = useDatastores();
  const scheduledNames = useTaskNames();
  // Stands for the vault and its filters. As the key of the Timeline it makes React mount a new
  // one when either changes, so no state is carried over.
  const place = JSON.stringify([useVault().id, filters]);
  const isFiltered = Object.values(filters).some(Boolean);
  // Depends on the sources as well, because an event is linked only while its source is among
  // them.
  const recorded = useMemo(() => {
    const sources = new Set(datastores?.map(({ _id }) => _id));
    // An event that came between two pages moves the last of one to the next.
    const events = new Map(
      record.data?.pages.flatMap((page) => page.events).map((event) => [event.id, event]),
    );
    // A Map keeps a repeated key at its first position with the value set last, so an event found
    // on two pages appears once and the order of the pages holds.
    return [...events.values()].map((event) => toHappening(event, sources));
  }, [record.data, datastores]);
  const changed = useMemo(() => {
    const all = new Map(
      changes.data?.pages.flatMap((page) => page.changes).map((change) => [change.id, change]),
    );
    return [...all.values()].map((change) => describeChange(change, scheduledNames));
  }, [changes.data, scheduledNames]);
  // Rewinds are told apart by their eventId. The three lists keep separate maps, so equal ids in
  // two of them don't displace each other.
  const rewound = useMemo(() => {
    const all = new Map(
      rewinds.data?.pages.flatMap((page) => page.rewinds).map((rewind) => [rewind.eventId, rewind]),
    );
    return [...all.values()].map(describeRewind);
  }, [rewinds.data]);
  // Each list must come with its newest first, since its last item is taken as the time down to
  // which it is loaded.
  const lists = [
    { query: record, since: sinceWhen(record, recorded) },
    { query: changes, since: sinceWhen(changes, changed) },
    { query: rewinds, since: sinceWhen(rewinds, rewound) },
  ];
  // With events loaded down to 100, changes down to 60 and all rewinds there (0), the limit is
  // 100. Changes from 60 to 99 are held back, because events of that time may still be to come.
  const since = Math.max(...lists.map((list) => list.since));
  // The limit itself is included, so the item that sets it is shown. Sorting works on the new
  // array and leaves the three memoized lists as they are.
  const happenings = useMemo(
    () =>
      [...recorded, ...changed, ...rewound]
        .filter(({ time }) => time >= since)
        .sort((one, other) => other.time - one.time),
    [recorded, changed, rewound, since],
  );

  // A vault that can't be read seems to have no history.
  const error =
    record.error ?? changes.error ?? rewinds.error ?? (happenings.length === 0 ? sourcesError : null);
  // Must come before the check for data: a list that failed on its first page has none, and the
  // skeleton would stay. If only the sources fail while there are happenings, the timeline is
  // shown all the same.
  if (error) {
    const retry = () => void Promise.all(lists.map(({ query }) => query.refetch()));
    return (
      <div className="max-w-2xl px-5 py-6">
        <Problem what="The history could not be read." error={error} onRetry={retry} />
      </div>
    );
  }
  // Waits for all three. A list that has not come yet would count as loaded to its end, and the
  // timeline could seem empty or complete too early.
  if (!record.data || !changes.data || !rewinds.data) return <TimelineSkeleton />;
  if (happenings.length === 0) return isFiltered ? <NothingFound /> : <NothingYet />;
  // The one that holds the others back.
  const late = lists.find((list) => list.query.hasNextPage && list.since === since)?.query;
  // `late` is the list that has more pages and sets the limit. Once all are loaded to their end
  // there is none, and hasMore is false. Asking again while its page is on the way does nothing.
  return (
    <Timeline
      key={place}
      label="History"
      place={place}
      happenings={happenings}
      hasMore={late !== undefined}
      onMore={() => late?.isFetchingNextPage || void late?.fetchNextPage()}
    />
  );
}

/** Older ones come with their page. */
const sinceWhen = ({ hasNextPage }: { readonly hasNextPage: boolean }, shown: readonly Happening[]) =>
  hasNextPage ? (shown.at(-1)?.time ?? 0) : 0;

/**
 * A good grade is added to the deed as a second sentence, while a flaw goes into the note. A
 * graded event leads to its import by guid, another to its source; neither is linked if the source
 * is gone or the event has none.
 */
function toHappening(event: ActivityFeedEvent, sources: ReadonlySet<number>): Happening {
  const { id, guid, type, ctime, datastoreId } = event;
  const { icon, describe } = activityKindOf(type);
  const quality = describeGrade(event.grade);
  const deed = describe(event);
  return {
    key: String(id),
    time: ctime,
    icon,
    subject: nameSubject(event),
    text: quality && !quality.isFlaw ? `${deed}. ${quality.text}` : deed,
    ...(quality?.isFlaw && { note: quality.text }),
    ...(datastoreId !== null &&
      sources.has(datastoreId) && { href: quality ? hrefTo(`/imports/${guid}`) : placeOfAbout(datastoreId) }),
  };
}

const NothingFound = () => (
  <EmptyState
    icon={HistoryIcon}
    title="Nothing like that happened"
    actions={<Button onClick={() => goTo("/activity")}>Show everything</Button>}
  >
    No entry of the history fits these filters.
  </EmptyState>
);

const NothingYet = () => (
  <EmptyState icon={HistoryIcon} title="No history yet" actions={<ImportButton />}>
    Each import, update and deletion in this vault is listed here, and whatever an assistant changes.
  </EmptyState>
);

import { keepPreviousData, useInfiniteQuery } from "@tanstack/react-query";
import { History as HistoryIcon } from "lucide-react";
import { useMemo } from "react";
import { VaultIpcChannel } from "../../../../shared/channels/vault.ts";
import type {
  ActivityFeed,
  ActivityFeedEvent,
} from "../../../main/services/vault/dashboard/dashboard-records.ts";
import { ask } from "../bridge/ask.ts";
import { useStore } from "../bridge/store.ts";
import { describeGrade } from "../evaluation/describe-grade.ts";
import { ImportButton } from "../imports/import-button.tsx";
import { Button } from "../primitives/button.tsx";
import { EmptyState } from "../primitives/empty-state.tsx";
import { Problem } from "../problems/problem.tsx";
import { useDatastores } from "../queries/datastores.ts";
import { QueryFamily } from "../queries/query-family.ts";
import { useVault } from "../queries/vault-context.ts";
import { goTo, hrefTo } from "../routing/route.ts";
import { useBroughtEntries } from "../sources/entry-counts.ts";
import { nameSource } from "../sources/name-source.ts";
import { type ActivityFilters, toFeedFilters } from "./activity-filters.ts";
import { activityKindOf } from "./describe-activity.ts";
import { pushedActivity } from "./pushed-activity.ts";
import { type Happening, Timeline } from "./timeline.tsx";
import { TimelineSkeleton } from "./timeline-skeleton.tsx";

const PAGE_SIZE = 100;

/** What the vault has recorded, page by page. */
function useHistory(filters: ActivityFilters) {
  const { id: vaultId } = useVault();
  return useInfiniteQuery({
    queryKey: [QueryFamily.CONTENT, vaultId, "history", filters],
    initialPageParam: 0,
    queryFn: ({ pageParam: offset }) =>
      ask<ActivityFeed>(VaultIpcChannel.ACTIVITY_FEED, {
        vaultId,
        filters: toFeedFilters(filters),
        pagination: { limit: PAGE_SIZE, offset },
      }),
    getNextPageParam: ({ hasMore }, pages) => (hasMore ? pages.length * PAGE_SIZE : undefined),
    placeholderData: keepPreviousData,
  });
}

export function History({ filters }: { filters: ActivityFilters }) {
  const history = useHistory(filters);
  const { data, hasNextPage } = history;
  const { data: datastores, error: sourcesError } = useDatastores();
  const entriesOf = useBroughtEntries();
  const pushed = useStore(pushedActivity);
  const place = JSON.stringify([useVault().id, filters]);
  const isFiltered = Object.values(filters).some(Boolean);
  const happenings = useMemo(() => {
    const sources = new Set(datastores?.map(({ _id }) => _id));
    // An event that came between two pages moves the last of one to the next.
    const events = new Map(data?.pages.flatMap((page) => page.events).map((event) => [event.id, event]));
    const recorded = [...events.values()].map((event) =>
      toHappening(event, sources, entriesOf(event.datastoreId, event.addedBlocks)),
    );
    const end = hasNextPage ? (recorded.at(-1)?.time ?? 0) : 0;
    const others = isFiltered ? [] : pushed.filter(({ time }) => time >= end);
    return [...recorded, ...others].sort((one, other) => other.time - one.time);
  }, [data, datastores, entriesOf, pushed, isFiltered, hasNextPage]);

  // A vault that can't be read seems to have no history.
  const error = history.error ?? (happenings.length === 0 ? sourcesError : null);
  if (error) {
    return (
      <div className="max-w-2xl px-5 py-6">
        <Problem what="The history could not be read." error={error} onRetry={() => void history.refetch()} />
      </div>
    );
  }
  if (!data) return <TimelineSkeleton />;
  if (happenings.length === 0) return isFiltered ? <NothingFound /> : <NothingYet />;
  return (
    <Timeline
      key={place}
      label="History"
      place={place}
      happenings={happenings}
      hasMore={hasNextPage}
      onMore={() => history.isFetchingNextPage || void history.fetchNextPage()}
    />
  );
}

function toHappening(
  event: ActivityFeedEvent,
  sources: ReadonlySet<number>,
  entries: string | undefined,
): Happening {
  const { id, guid, type, ctime, datastoreId, datastoreName } = event;
  const { icon, describe } = activityKindOf(type);
  const quality = describeGrade(event.grade);
  const deed = describe(event, entries);
  return {
    key: String(id),
    time: ctime,
    icon,
    subject: datastoreName ? nameSource(datastoreName) : "This vault",
    text: quality && !quality.isFlaw ? `${deed}. ${quality.text}` : deed,
    ...(quality?.isFlaw && { note: quality.text }),
    ...(datastoreId !== null &&
      sources.has(datastoreId) && { href: hrefTo(quality ? `/imports/${guid}` : `/sources/${datastoreId}`) }),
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
    Each import, update and deletion in this vault is listed here.
  </EmptyState>
);

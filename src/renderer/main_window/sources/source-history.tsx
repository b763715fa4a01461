/*
 * Lists what has happened to one source and works out when it last changed. Both uses go through
 * one paged query, keyed by vault and source, so they share its cached pages. The list joins all
 * loaded pages and asks for the next at the press of a button, while the time of the last change
 * is taken from the first page.
 */
import { keepPreviousData, useInfiniteQuery } from "@tanstack/react-query";
import { VaultIpcChannel } from "../../../../shared/channels/vault.ts";
import type { UiDatastore } from "../../../../shared/data-grid/ui-datastore.ts";
import type {
  ActivityFeed,
  ActivityFeedRequest,
} from "../../../main/services/vault/dashboard/dashboard-records.ts";
import { activityKindOf } from "../activity/describe-activity.ts";
import { ask } from "../bridge/ask.ts";
import { formatMoment } from "../formats/times.ts";
import { Button } from "../primitives/button.tsx";
import { Moment } from "../primitives/moment.tsx";
import { Section } from "../primitives/section.tsx";
import { Skeleton } from "../primitives/skeleton.tsx";
import { Problem } from "../problems/problem.tsx";
import { QueryFamily } from "../queries/query-family.ts";
import { useVault } from "../queries/vault-context.ts";
import { hrefTo } from "../routing/route.ts";

/**
 * Serves both as the limit of a request and as the step between offsets, so the two can't drift
 * apart and pages neither overlap nor leave gaps.
 */
const PAGE_SIZE = 12;
/** The events that have a screen of their own. */
const IMPORTS: readonly string[] = ["import", "update", "reparse"];

/** The imports and other changes that made the source what it is, latest first. */
export function SourceHistory({ datastore }: { datastore: UiDatastore }) {
  // The pending, failed and successful states each draw their own part below. Events that are
  // already loaded stay in the list even if a later request fails.
  const history = useHistory(datastore);
  // Empty while nothing has loaded, which is why the text for an empty history also waits for
  // success.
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
        {events.map((event) => {
          // The type of the event picks both the icon and the function that words it.
          const { icon: Icon, describe } = activityKindOf(event.type);
          return (
            <li
              key={event.id}
              className="flex items-center gap-3 border-b border-border-subtle py-2 last:border-none"
            >
              <Icon aria-hidden className="size-4 shrink-0 text-text-tertiary" />
              <span className="min-w-0 flex-1">{describe(event)}</span>
              {IMPORTS.includes(event.type) && (
                <a
                  href={hrefTo(`/imports/${encodeURIComponent(event.guid)}`)}
                  aria-label={`Details of the import of ${formatMoment(event.ctime)}`}
                  className="rounded text-text-link hover:underline"
                >
                  Details
                </a>
              )}
              <Moment at={event.ctime} className="text-text-tertiary" />
            </li>
          );
        })}
      </ol>
      {history.hasNextPage && (
        <Button className="mt-2" busy={history.isFetchingNextPage} onClick={() => history.fetchNextPage()}>
          Show earlier ones
        </Button>
      )}
    </Section>
  );
}

/** When something of the source has changed last, be it only its name. */
export function useLastChange(datastore: UiDatastore): number {
  // The feed has its latest events first, so the first page is enough to look through.
  const events = useHistory(datastore).data?.pages[0]?.events ?? [];
  // Events that touched no blocks are passed over: counts of 0, 0 and 0 add up to 0, while 0, 3
  // and 0 make the event count.
  const last = events.find(
    ({ addedBlocks, changedBlocks, deletedBlocks }) => addedBlocks + changedBlocks + deletedBlocks > 0,
  );
  // The later of the two times wins: an edit at 500 and an event at 800 give 800. Without a
  // fitting event the 0 loses to the time of the edit.
  return Math.max(Number(datastore.editedTime), Number(last?.ctime ?? 0));
}

/**
 * The guid is part of the key, so each source has pages of its own, and the vault's id keeps
 * vaults apart.
 */
function useHistory({ guid: datastoreGuid }: UiDatastore) {
  const { id: vaultId } = useVault();
  return useInfiniteQuery({
    queryKey: [QueryFamily.CONTENT, vaultId, "history", datastoreGuid],
    initialPageParam: 0,
    // The page parameter is an offset in events, not a page number. The request is checked against
    // its type before it is spread beside the vault's id.
    queryFn: ({ pageParam: offset }) =>
      ask<ActivityFeed>(VaultIpcChannel.ACTIVITY_FEED, {
        vaultId,
        ...({
          filters: { datastoreGuid },
          pagination: { limit: PAGE_SIZE, offset },
        } satisfies ActivityFeedRequest),
      }),
    // After two pages the next offset is 2 × 12 = 24. Undefined tells the query that there is no
    // further page, which also hides the button.
    getNextPageParam: ({ hasMore }, pages) => (hasMore ? pages.length * PAGE_SIZE : undefined),
    placeholderData: keepPreviousData,
  });
}

import { activityKindOf } from "../activity/describe-activity.ts";
import { formatAgo, formatMoment } from "../formats/times.ts";
import { SkeletonLines } from "../primitives/skeleton.tsx";
import { placeOfDatastore } from "../reading/place-of-block.ts";
import { hrefTo } from "../routing/route.ts";
import { useLatestActivity } from "./dashboard-queries.ts";
import { FittingList } from "./fitting-list.tsx";
import { MoreLink, TILE_ROW, Tile, TileNote } from "./tile.tsx";

/** What arrived or went lately. */
export function ActivityTile() {
  const { data, isPending } = useLatestActivity();
  return (
    <Tile title="Lately" aside={<MoreLink to="/activity">All activity</MoreLink>}>
      {isPending && <SkeletonLines />}
      {data?.events.length === 0 && <TileNote>Imports and changes show up here.</TileNote>}
      {data && (
        <FittingList items={data.events} rowPx={48} keyOf={({ id }) => id}>
          {(event) => {
            const { icon: Icon, describe } = activityKindOf(event.type);
            const isThere = event.datastoreId !== null && event.type !== "delete";
            return (
              <a
                href={isThere ? placeOfDatastore(event.datastoreId!) : hrefTo("/activity")}
                className={TILE_ROW}
              >
                <Icon aria-hidden className="mb-4 size-4 shrink-0 text-text-tertiary" />
                <span className="min-w-0 flex-1">
                  <span className="flex items-baseline justify-between gap-2">
                    <span className="truncate">{event.datastoreName ?? "This vault"}</span>
                    <time
                      dateTime={new Date(event.ctime).toISOString()}
                      title={formatMoment(event.ctime)}
                      className="shrink-0 text-xs text-text-tertiary"
                    >
                      {formatAgo(event.ctime)}
                    </time>
                  </span>
                  <span className="block truncate text-xs text-text-tertiary">{describe(event)}</span>
                </span>
              </a>
            );
          }}
        </FittingList>
      )}
    </Tile>
  );
}

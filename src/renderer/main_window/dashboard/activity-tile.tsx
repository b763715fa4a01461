import { activityKindOf } from "../activity/describe-activity.ts";
import { SkeletonLines } from "../primitives/skeleton.tsx";
import { placeOfDatastore } from "../reading/place-of-block.ts";
import { hrefTo } from "../routing/route.ts";
import { useLatestActivity } from "./dashboard-queries.ts";
import { FittingList } from "./fitting-list.tsx";
import { MoreLink, Tile, TileNote, TileRow, TileTime } from "./tile.tsx";

/** What arrived or went lately. */
export function ActivityTile() {
  const { data, isPending } = useLatestActivity();
  return (
    <Tile title="Activity" aside={<MoreLink to="/activity">All activity</MoreLink>}>
      {isPending && <SkeletonLines />}
      {data?.events.length === 0 && <TileNote>Imports and changes show up here.</TileNote>}
      {data && (
        <FittingList items={data.events} rowPx={48} keyOf={({ id }) => id}>
          {(event) => {
            const { icon: Icon, describe } = activityKindOf(event.type);
            const isThere = event.datastoreId !== null && event.type !== "delete";
            return (
              <TileRow
                href={isThere ? placeOfDatastore(event.datastoreId!) : hrefTo("/activity")}
                icon={<Icon aria-hidden className="size-4" />}
                title={event.datastoreName ?? "This vault"}
                aside={<TileTime of={event.ctime} />}
                note={describe(event)}
              />
            );
          }}
        </FittingList>
      )}
    </Tile>
  );
}

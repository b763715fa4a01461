import { activityKindOf } from "../activity/describe-activity.ts";
import { placeOfDatastore } from "../reading/place-of-block.ts";
import { hrefTo } from "../routing/route.ts";
import { useBroughtEntries } from "../sources/entry-counts.ts";
import { useLatestActivity } from "./dashboard-queries.ts";
import { FittingList } from "./fitting-list.tsx";
import { MoreLink, Tile, TileRow, TileTime } from "./tile.tsx";

/** What arrived or went lately. */
export function ActivityTile() {
  const activity = useLatestActivity();
  const entriesOf = useBroughtEntries();
  return (
    <Tile title="Activity" aside={<MoreLink to="/activity">All activity</MoreLink>} query={activity}>
      <FittingList
        items={activity.data?.events}
        rowPx={48}
        keyOf={({ id }) => id}
        empty="Imports and changes show up here."
      >
        {(event) => {
          const { icon: Icon, describe } = activityKindOf(event.type);
          const isThere = event.datastoreId !== null && event.type !== "delete";
          return (
            <TileRow
              href={isThere ? placeOfDatastore(event.datastoreId!) : hrefTo("/activity")}
              icon={<Icon aria-hidden className="size-4" />}
              title={event.datastoreName ?? "This vault"}
              aside={<TileTime of={event.ctime} />}
              note={describe(event, entriesOf(event.datastoreId, event.addedBlocks))}
            />
          );
        }}
      </FittingList>
    </Tile>
  );
}

/*
 * Brings back entries from earlier months and years, one for each span that has any. The query
 * chooses and orders them; this tile shows as many as fit, each with its distance from today in
 * place of the usual time.
 */
import { formatLongAgo } from "../formats/times.ts";
import { entryMenu } from "../reading/entry-menu.ts";
import { EntrySummary } from "../reading/entry-summary.tsx";
import { placeOfBlock } from "../reading/place-of-block.ts";
import { useEntriesLookingBack } from "./entry-queries.ts";
import { FittingList } from "./fitting-list.tsx";
import { Tile, TileLink } from "./tile.tsx";

/** What occupied the user at this time of earlier months and years. */
export function LookingBackTile() {
  // A plain list, not a page as in EntriesTile, because it was put together from several pages.
  const entries = useEntriesLookingBack();
  return (
    <Tile title="Looking back" query={entries}>
      <FittingList
        items={entries.data}
        rowPx={48}
        keyOf={({ _id }) => _id}
        empty="What is older than a month comes up here again."
      >
        {(entry) => (
          <TileLink href={placeOfBlock(entry)} menu={() => entryMenu(entry)}>
            <EntrySummary entry={entry} hasSource formatTime={formatLongAgo} />
          </TileLink>
        )}
      </FittingList>
    </Tile>
  );
}

/*
 * Lists the entries written last, as links with a menu. The query decides what belongs here and
 * FittingList how many rows are drawn, so more may be fetched than shown.
 */
import { entryMenu } from "../reading/entry-menu.ts";
import { EntrySummary } from "../reading/entry-summary.tsx";
import { placeOfBlock } from "../reading/place-of-block.ts";
import { useLatestToRead } from "./entry-queries.ts";
import { FittingList } from "./fitting-list.tsx";
import { MoreLink, Tile, TileLink } from "./tile.tsx";

/** The way back into reading: what was written last, wherever it came from. */
export function EntriesTile() {
  // Answers with a page, so the rows are in entries.data.data; until then they are undefined,
  // which FittingList shows as a skeleton.
  const entries = useLatestToRead();
  return (
    <Tile title="Latest in your vault" aside={<MoreLink to="/browse">Browse all</MoreLink>} query={entries}>
      <FittingList
        items={entries.data?.data}
        rowPx={48}
        keyOf={({ _id }) => _id}
        empty="Nothing to read yet."
      >
        {(entry) => (
          <TileLink href={placeOfBlock(entry)} menu={() => entryMenu(entry)}>
            <EntrySummary entry={entry} hasSource />
          </TileLink>
        )}
      </FittingList>
    </Tile>
  );
}

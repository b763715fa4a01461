import { titleOf } from "../../../../shared/reading/title-of.ts";
import { placeOfBlock } from "../reading/place-of-block.ts";
import { writtenTime } from "../reading/written-time.ts";
import { EntryIcon } from "./entry-icon.tsx";
import { useLatestEntries } from "./entry-queries.ts";
import { FittingList } from "./fitting-list.tsx";
import { MoreLink, TILE_ROW, Tile, TileTime } from "./tile.tsx";

/** The way back into reading: what was written last, wherever it came from. */
export function EntriesTile() {
  const entries = useLatestEntries();
  return (
    <Tile title="Latest in your vault" aside={<MoreLink to="/browse">Browse all</MoreLink>} query={entries}>
      <FittingList
        items={entries.data?.data}
        rowPx={32}
        keyOf={({ _id }) => _id}
        empty="Nothing to read yet."
      >
        {(entry) => (
          <a href={placeOfBlock(entry)} className={TILE_ROW}>
            <span className="text-text-tertiary">
              <EntryIcon entry={entry} />
            </span>
            <span className="min-w-0 flex-1 truncate">{titleOf(entry)}</span>
            <span className="hidden max-w-40 truncate text-xs text-text-tertiary @md:inline">
              {entry.datastoreName}
            </span>
            <span className="min-w-21 text-right @max-3xs:hidden">
              <TileTime of={writtenTime(entry)} />
            </span>
          </a>
        )}
      </FittingList>
    </Tile>
  );
}

/*
 * Lists the sources by number of entries, largest first, with a bar above the list whose segments
 * share its order and colors. The sources, the datastores and the counts per datastore come from
 * separate queries that may finish in any order. The counts decide the sorting and the segment
 * widths, so nothing is listed before they arrive. The datastores are needed for the note of a row
 * alone, so a row can appear before its note does.
 */
import { useQuery } from "@tanstack/react-query";
import { CHART_COLORS } from "../charts/chart-colors.ts";
import { useDatastores } from "../queries/datastores.ts";
import { useVault } from "../queries/vault-context.ts";
import { placeOfDatastore } from "../reading/place-of-block.ts";
import { describeEntries } from "../sources/describe-entries.ts";
import { entryCountsOf } from "../sources/entry-counts.ts";
import { useSources } from "./dashboard-queries.ts";
import { FittingList } from "./fitting-list.tsx";
import { MoreLink, Tile, TileRow } from "./tile.tsx";

/** Small parts at the end can't be told apart by color. */
const colorOf = (index: number): string => CHART_COLORS[index] ?? "var(--surface-4)";

/** Of what the vault consists. */
export function SourcesTile() {
  const sources = useSources();
  const datastores = useDatastores().data;
  const entryCounts = useQuery(entryCountsOf(useVault().id));
  const counts = entryCounts.data;
  // A source without a count weighs 0: it sorts last and its segment doesn't grow. With counts of
  // 300 and 100, the first segment gets three times the width of the second.
  const sizeOf = ({ datastoreId }: { datastoreId: number }) => counts?.get(datastoreId)?.all ?? 0;
  // Stays undefined until both queries have data. `toSorted` makes a copy, because the array
  // belongs to the query's cache and must keep its order.
  const items = counts && sources.data?.items.toSorted((one, other) => sizeOf(other) - sizeOf(one));
  // Gives undefined or false while the datastore or its count is unknown, and React draws nothing
  // for either.
  const describeSize = (datastoreId: number) => {
    const datastore = datastores?.find(({ _id }) => _id === datastoreId);
    const count = counts?.get(datastoreId);
    return datastore && count !== undefined && describeEntries(datastore, count);
  };
  // If the counts fail to load, their query goes to the tile in place of the sources, so that the
  // error and the retry belong to the one that failed.
  return (
    <Tile
      title="Sources"
      aside={<MoreLink to="/sources">All sources</MoreLink>}
      query={entryCounts.isLoadingError ? entryCounts : sources}
    >
      <div
        aria-hidden
        className="mx-2 mt-1 mb-2 flex h-2 shrink-0 gap-px overflow-hidden rounded-full bg-surface-3"
      >
        {items?.map((source, index) => (
          <span key={source.datastoreId} style={{ flexGrow: sizeOf(source), background: colorOf(index) }} />
        ))}
      </div>
      <FittingList
        items={items}
        rowPx={48}
        keyOf={({ datastoreId }) => datastoreId}
        empty="What you import is listed here."
      >
        {({ datastoreId, datastoreName }, index) => (
          <TileRow
            href={placeOfDatastore(datastoreId)}
            icon={<span className="block size-2 rounded-xs" style={{ background: colorOf(index) }} />}
            title={datastoreName}
            note={describeSize(datastoreId)}
          />
        )}
      </FittingList>
    </Tile>
  );
}

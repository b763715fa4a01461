import type { UiBlock } from "../../../../shared/data-grid/ui-block.ts";
import { formatAgo, formatMoment } from "../formats/times.ts";
import { SkeletonLines } from "../primitives/skeleton.tsx";
import { Problem } from "../problems/problem.tsx";
import { useDatastores } from "../queries/datastores.ts";
import { placeOfBlock } from "../reading/place-of-block.ts";
import { DatastoreIcon } from "../sources/datastore-icon.tsx";
import { useLatestEntries } from "./dashboard-queries.ts";
import { FittingList } from "./fitting-list.tsx";
import { MoreLink, TILE_ROW, Tile, TileNote } from "./tile.tsx";

/** The way back into reading: what was written last, wherever it came from. */
export function EntriesTile() {
  const entries = useLatestEntries();
  return (
    <Tile title="Latest in your vault" aside={<MoreLink to="/browse">Browse</MoreLink>}>
      {entries.isPending && <SkeletonLines />}
      {entries.isError && (
        <Problem
          what="The latest entries could not be read."
          error={entries.error}
          onRetry={() => void entries.refetch()}
        />
      )}
      {entries.data?.data.length === 0 && <TileNote>Nothing to read yet.</TileNote>}
      {entries.data && (
        <FittingList items={entries.data.data} rowPx={32} keyOf={({ _id }) => _id}>
          {(entry) => <Entry entry={entry} />}
        </FittingList>
      )}
    </Tile>
  );
}

function Entry({ entry }: { entry: UiBlock }) {
  const { content, editedTime, datastoreId, datastoreName, datasourceName } = entry;
  const datastore = useDatastores().data?.find(({ _id }) => _id === datastoreId);
  return (
    <a href={placeOfBlock(entry)} className={TILE_ROW}>
      <DatastoreIcon
        datastore={datastore ?? { datasourceName, metadata: null }}
        className="text-text-tertiary"
      />
      <span className="min-w-0 flex-1 truncate">{content.trim() || "Untitled"}</span>
      <span className="hidden max-w-40 truncate text-xs text-text-tertiary @md:inline">{datastoreName}</span>
      <time
        dateTime={editedTime.toISOString()}
        title={formatMoment(editedTime)}
        className="min-w-18 shrink-0 text-right text-xs text-text-tertiary tabular-nums"
      >
        {formatAgo(editedTime)}
      </time>
    </a>
  );
}

import { titleOf } from "../../../../shared/reading/title-of.ts";
import { formatLongAgo, formatMoment } from "../formats/times.ts";
import { placeOfBlock } from "../reading/place-of-block.ts";
import { writtenTime } from "../reading/written-time.ts";
import { EntryIcon } from "./entry-icon.tsx";
import { useEntriesLookingBack } from "./entry-queries.ts";
import { FittingList } from "./fitting-list.tsx";
import { Tile, TileRow } from "./tile.tsx";

/** What occupied the user at this time of earlier months and years. */
export function LookingBackTile() {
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
          <TileRow
            href={placeOfBlock(entry)}
            icon={<EntryIcon entry={entry} />}
            title={titleOf(entry)}
            note={<span title={formatMoment(writtenTime(entry))}>{formatLongAgo(writtenTime(entry))}</span>}
          />
        )}
      </FittingList>
    </Tile>
  );
}

/*
 * Places the tiles by their ids, either in one column or in a grid with explicit cells. In the
 * column the order of `places` decides the sequence, and only the height of a place is used.
 */
import { COLUMNS, type TilePlace } from "./tile-layout.ts";
import { GAP_PX, ROW_PX } from "./tile-size.ts";
import { TILES } from "./tiles.ts";

/** The tiles as they were arranged; where there is no room for columns, one below the other. */
export function TileGrid({ places, isNarrow }: { places: readonly TilePlace[]; isNarrow: boolean }) {
  if (isNarrow) {
    // A tile of h rows also spans the h - 1 gaps between them: with rows of 44 and gaps of 16,
    // three rows take 3 * 60 - 16 = 164 pixels.
    return (
      <div className="flex flex-col gap-4">
        {places.map(({ i, h }) => (
          <div key={i} className="@container" style={{ height: h * (ROW_PX + GAP_PX) - GAP_PX }}>
            <Content of={i} />
          </div>
        ))}
      </div>
    );
  }
  // Grid lines count from 1 and places from 0, so x 4 with w 2 becomes `5 / span 2`.
  return (
    <div
      className="grid"
      style={{ gap: GAP_PX, gridTemplateColumns: `repeat(${COLUMNS}, minmax(0, 1fr))`, gridAutoRows: ROW_PX }}
    >
      {places.map(({ i, x, y, w, h }) => (
        <div
          key={i}
          className="@container min-h-0 min-w-0"
          style={{ gridColumn: `${x + 1} / span ${w}`, gridRow: `${y + 1} / span ${h}` }}
        >
          <Content of={i} />
        </div>
      ))}
    </div>
  );
}

/**
 * The id must be a key of `TILES`; with another one the destructuring throws.
 */
function Content({ of: id }: { of: string }) {
  const { Content } = TILES[id]!;
  return <Content />;
}

/*
 * Lets the user arrange dashboard tiles by pointer or by menu. Both ways compute a complete new
 * list of places and hand it to `onChange`; the grid keeps no list of its own, so the parent must
 * pass the new places back in. Tile contents are drawn inert while this goes on, with the menu
 * outside that inert part so that it still works.
 */
import {
  ArrowDown,
  ArrowLeft,
  ArrowRight,
  ArrowUp,
  ChevronsDownUp,
  ChevronsLeftRight,
  ChevronsRightLeft,
  ChevronsUpDown,
  type LucideIcon,
  Move,
} from "lucide-react";
import { GridLayout, type Layout } from "react-grid-layout";
import "react-grid-layout/css/styles.css";
import "./arranging-grid.css";
import { IconButton } from "../primitives/icon-button.tsx";
import { Menu } from "../primitives/menu.tsx";
import { COLUMNS, moveTile, pack, type TileMove, type TilePlace } from "./tile-layout.ts";
import { GAP_PX, ROW_PX } from "./tile-size.ts";
import { TILES } from "./tiles.ts";

interface ArrangingGridProps {
  /**
   * Every `i` must be a key of `TILES`, which is read here without a check.
   */
  readonly places: readonly TilePlace[];
  readonly width: number;
  readonly onChange: (places: readonly TilePlace[]) => void;
}

/**
 * A tile three rows high takes 3 * ROW_PX + 2 * GAP_PX, because the gaps it spans belong to it.
 */
const GRID = {
  cols: COLUMNS,
  rowHeight: ROW_PX,
  margin: [GAP_PX, GAP_PX],
  containerPadding: [0, 0],
} as const;
const RESIZING = { handles: ["n", "e", "s", "w", "ne", "se", "sw", "nw"] } as const;
/**
 * A press on a button starts no drag, which keeps the tile's menu usable.
 */
const DRAGGING = { cancel: "button" };

/**
 * Each inner list becomes one group of the menu: first moving, then resizing.
 */
const MOVES: readonly (readonly [TileMove, string, LucideIcon])[][] = [
  [
    ["up", "Move up", ArrowUp],
    ["down", "Move down", ArrowDown],
    ["left", "Move left", ArrowLeft],
    ["right", "Move right", ArrowRight],
  ],
  [
    ["wider", "Make wider", ChevronsLeftRight],
    ["narrower", "Make narrower", ChevronsRightLeft],
    ["taller", "Make taller", ChevronsUpDown],
    ["lower", "Make lower", ChevronsDownUp],
  ],
];

/** The tiles while they are arranged: dragged and resized with the pointer, or moved by their menus. */
export default function ArrangingGrid({ places, width, onChange }: ArrangingGridProps) {
  // Copies the five fields of a place, leaving behind what the library adds to its items, such as
  // the minimum sizes passed in below. `pack` then settles the places before they are reported.
  const keep = (layout: Layout) => onChange(pack(layout.map(({ i, x, y, w, h }) => ({ i, x, y, w, h }))));
  return (
    <GridLayout
      width={width}
      layout={places.map((place) => ({ ...place, minW: TILES[place.i]!.minW, minH: TILES[place.i]!.minH }))}
      gridConfig={GRID}
      dragConfig={DRAGGING}
      resizeConfig={RESIZING}
      onDragStop={keep}
      onResizeStop={keep}
    >
      {places.map(({ i }) => (
        <div key={i} className="arranged-tile">
          <div inert className="@container h-full">
            <TileContent id={i} />
          </div>
          <TileMenu id={i} places={places} onChange={onChange} />
        </div>
      ))}
    </GridLayout>
  );
}

function TileContent({ id }: { id: string }) {
  const { Content } = TILES[id]!;
  return <Content />;
}

function TileMenu({ id, places, onChange }: Omit<ArrangingGridProps, "width"> & { id: string }) {
  const tile = TILES[id]!;
  const groups = MOVES.map((moves) =>
    moves.map(([move, label, icon]) => {
      // Worked out on each render, for each entry, because the result serves twice: to tell
      // whether the move would change anything, and as the value reported when it is chosen.
      const moved = moveTile(places, id, move, tile);
      const isSame = places.every((place) => {
        // Matched by id, as the order may differ. `moveTile` has to return every tile it was
        // given, or this lookup fails.
        const now = moved.find(({ i }) => i === place.i)!;
        return now.x === place.x && now.y === place.y && now.w === place.w && now.h === place.h;
      });
      return { label, icon, disabled: isSame, onSelect: () => onChange(moved) };
    }),
  );
  return (
    <Menu groups={groups}>
      <IconButton
        icon={Move}
        label={`Move or resize “${tile.name}”`}
        className="absolute top-2 right-2 border border-border-default bg-surface-0 shadow-raised dark:bg-surface-2"
      />
    </Menu>
  );
}

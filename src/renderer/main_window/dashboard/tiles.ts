import type { ComponentType } from "react";
import { remembered } from "../bridge/remembered.ts";
import { ActivityTile } from "./activity-tile.tsx";
import { EntriesTile } from "./entries-tile.tsx";
import { LookingBackTile } from "./looking-back-tile.tsx";
import { OverTimeTile } from "./over-time-tile.tsx";
import { SourcesTile } from "./sources-tile.tsx";
import type { TilePlace, TileSize } from "./tile-layout.ts";
import { TrendTile } from "./trend-tile.tsx";

interface HomeTile extends TileSize {
  readonly name: string;
  readonly Content: ComponentType;
}

export const TILES: Readonly<Record<string, HomeTile>> = {
  "over-time": { name: "Over time", Content: OverTimeTile, minW: 3, minH: 3 },
  entries: { name: "Latest in your vault", Content: EntriesTile, minW: 2, minH: 3 },
  "looking-back": { name: "Looking back", Content: LookingBackTile, minW: 2, minH: 3 },
  sources: { name: "Sources", Content: SourcesTile, minW: 2, minH: 3 },
  activity: { name: "Activity", Content: ActivityTile, minW: 2, minH: 3 },
  trend: { name: "Growth", Content: TrendTile, minW: 2, minH: 4 },
};

export const STANDARD_PLACES: readonly TilePlace[] = [
  { i: "over-time", x: 0, y: 0, w: 6, h: 3 },
  { i: "entries", x: 0, y: 3, w: 4, h: 6 },
  { i: "looking-back", x: 4, y: 3, w: 2, h: 6 },
  { i: "sources", x: 0, y: 9, w: 2, h: 4 },
  { i: "activity", x: 2, y: 9, w: 2, h: 4 },
  { i: "trend", x: 4, y: 9, w: 2, h: 4 },
];

/** As the user arranged them. */
export const tilePlaces = remembered<readonly TilePlace[]>("home-tiles", STANDARD_PLACES);

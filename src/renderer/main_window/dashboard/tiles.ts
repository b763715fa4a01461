import type { ComponentType } from "react";
import { remembered } from "../bridge/remembered.ts";
import { ActivityTile } from "./activity-tile.tsx";
import { EntriesTile } from "./entries-tile.tsx";
import { GlanceTile } from "./glance-tile.tsx";
import { SourcesTile } from "./sources-tile.tsx";
import type { TilePlace, TileSize } from "./tile-layout.ts";
import { TrendTile } from "./trend-tile.tsx";

interface HomeTile extends TileSize {
  readonly name: string;
  readonly Content: ComponentType;
  /** In one column it is as high as what it says; the others keep the height that they were given. */
  readonly hasOwnHeight?: true;
}

export const TILES: Readonly<Record<string, HomeTile>> = {
  glance: { name: "At a glance", Content: GlanceTile, minW: 3, minH: 2, hasOwnHeight: true },
  entries: { name: "Latest in your vault", Content: EntriesTile, minW: 2, minH: 3 },
  activity: { name: "Lately", Content: ActivityTile, minW: 2, minH: 3 },
  trend: { name: "Growth", Content: TrendTile, minW: 2, minH: 4 },
  sources: { name: "Sources", Content: SourcesTile, minW: 2, minH: 3 },
};

export const STANDARD_PLACES: readonly TilePlace[] = [
  { i: "glance", x: 0, y: 0, w: 6, h: 2 },
  { i: "entries", x: 0, y: 2, w: 4, h: 6 },
  { i: "activity", x: 4, y: 2, w: 2, h: 6 },
  { i: "trend", x: 0, y: 8, w: 4, h: 5 },
  { i: "sources", x: 4, y: 8, w: 2, h: 5 },
];

/** As the user arranged them. */
export const tilePlaces = remembered<readonly TilePlace[]>("home-tiles", STANDARD_PLACES);

/*
 * Ties each tile id to its name, component and smallest size, and keeps the arrangement that the
 * user made. The id joins the two: a stored place names its tile by `i`, and the grid looks up the
 * component under that key.
 */
import type { ComponentType } from "react";
import { remembered } from "../bridge/remembered.ts";
import { ActivityTile } from "./activity-tile.tsx";
import { EntriesTile } from "./entries-tile.tsx";
import { GoOnTile } from "./go-on-tile.tsx";
import { LookingBackTile } from "./looking-back-tile.tsx";
import { OverTimeTile } from "./over-time-tile.tsx";
import { SourcesTile } from "./sources-tile.tsx";
import type { TilePlace, TileSize } from "./tile-layout.ts";

/**
 * Takes the smallest width and height, in grid cells, from `TileSize`, so that an entry can itself
 * serve as the limits for `moveTile`.
 */
interface HomeTile extends TileSize {
  readonly name: string;
  readonly Content: ComponentType;
}

/**
 * The keys are stored with the arrangement. After renaming one, a place stored under the old key
 * no longer matches, and `restorePlaces` puts the tile below the others.
 */
export const TILES: Readonly<Record<string, HomeTile>> = {
  "go-on": { name: "Go on", Content: GoOnTile, minW: 2, minH: 3 },
  "over-time": { name: "Over time", Content: OverTimeTile, minW: 3, minH: 3 },
  entries: { name: "Latest in your vault", Content: EntriesTile, minW: 2, minH: 3 },
  "looking-back": { name: "Looking back", Content: LookingBackTile, minW: 2, minH: 3 },
  sources: { name: "Sources", Content: SourcesTile, minW: 2, minH: 3 },
  activity: { name: "Activity", Content: ActivityTile, minW: 2, minH: 3 },
};

/** As the user arranged them; null where nobody did. */
export const tilePlaces = remembered<readonly TilePlace[] | null>("home-tiles", null);

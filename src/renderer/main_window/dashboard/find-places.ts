import { pack, restorePlaces, type TilePlace } from "./tile-layout.ts";

export const STANDARD_PLACES: readonly TilePlace[] = [
  { i: "go-on", x: 0, y: 0, w: 6, h: 5 },
  { i: "over-time", x: 0, y: 5, w: 6, h: 3 },
  { i: "entries", x: 0, y: 8, w: 4, h: 6 },
  { i: "looking-back", x: 4, y: 8, w: 2, h: 6 },
  { i: "sources", x: 0, y: 14, w: 3, h: 4 },
  { i: "activity", x: 3, y: 14, w: 3, h: 4 },
];

/** What "Put tiles back" stored while Home began with the past. */
const FORMER_STANDARD: readonly TilePlace[] = [
  { i: "over-time", x: 0, y: 0, w: 6, h: 3 },
  { i: "entries", x: 0, y: 3, w: 4, h: 6 },
  { i: "looking-back", x: 4, y: 3, w: 2, h: 6 },
  { i: "sources", x: 0, y: 9, w: 2, h: 4 },
  { i: "activity", x: 2, y: 9, w: 2, h: 4 },
  { i: "trend", x: 4, y: 9, w: 2, h: 4 },
];

/** What was arranged before "Go on" was there has it in the place of "Growth", which left, so that no tile moves. */
export function findPlaces(stored: readonly TilePlace[] | null, hasBegun: boolean): readonly TilePlace[] {
  if (stored === null || JSON.stringify(stored) === JSON.stringify(FORMER_STANDARD)) {
    return hasBegun ? STANDARD_PLACES : pack(STANDARD_PLACES.filter(({ i }) => i !== "go-on"));
  }
  return restorePlaces(replaceGrowth(stored), STANDARD_PLACES);
}

const replaceGrowth = (places: unknown): unknown =>
  Array.isArray(places)
    ? places.map((place) => (place?.i === "trend" ? { ...place, i: "go-on" } : place))
    : places;

/** Where a tile lies in a grid of `COLUMNS` columns. */
export interface TilePlace {
  readonly i: string;
  readonly x: number;
  readonly y: number;
  readonly w: number;
  readonly h: number;
}

export interface TileSize {
  readonly minW: number;
  readonly minH: number;
}

export const COLUMNS = 6;

export type TileMove = "left" | "right" | "up" | "down" | "narrower" | "wider" | "lower" | "taller";

/** Lets each tile rise as far as it can, those further up first. */
export function pack(places: readonly TilePlace[]): TilePlace[] {
  const packed: TilePlace[] = [];
  for (const place of [...places].sort((one, other) => one.y - other.y || one.x - other.x)) {
    let y = 0;
    while (packed.some((other) => overlap(other, { ...place, y }))) y += 1;
    packed.push({ ...place, y });
  }
  return packed;
}

/** The tiles after one of them has moved or changed its size. The others make room. */
export function moveTile(
  places: readonly TilePlace[],
  id: string,
  move: TileMove,
  { minW, minH }: TileSize,
): TilePlace[] {
  const tile = places.find(({ i }) => i === id);
  if (!tile) return [...places];
  const widened = Math.min(COLUMNS, tile.w + 1);
  // A little above its row, so that it stays and what it covers goes below it.
  const y = tile.y - 0.5;
  const changes: Record<TileMove, Partial<TilePlace>> = {
    left: { x: Math.max(0, tile.x - 1), y },
    right: { x: Math.min(COLUMNS - tile.w, tile.x + 1), y },
    up: { y: findNeighbor(places, tile, -1).y - 0.5 },
    down: { y: findNeighbor(places, tile, 1).y + 0.5 },
    narrower: { w: Math.max(minW, tile.w - 1), y },
    wider: { w: widened, x: Math.min(tile.x, COLUMNS - widened), y },
    lower: { h: Math.max(minH, tile.h - 1), y },
    taller: { h: tile.h + 1, y },
  };
  return pack(places.map((place) => (place === tile ? { ...tile, ...changes[move] } : place)));
}

/** The stored arrangement without the tiles that are gone. Those that it doesn't know come below, so that the others stay. */
export function restorePlaces(stored: unknown, standard: readonly TilePlace[]): TilePlace[] {
  const known = new Map(
    (Array.isArray(stored) ? stored : []).filter(isPlace).map((place) => [place.i, place]),
  );
  const kept = standard.flatMap(({ i }) => known.get(i) ?? []);
  const bottom = Math.max(0, ...kept.map(({ y, h }) => y + h));
  const others = standard
    .filter(({ i }) => !known.has(i))
    .map((place) => ({ ...place, y: bottom + place.y }));
  return pack([...kept, ...others]);
}

/** The nearest tile above or below, or the tile itself. */
function findNeighbor(places: readonly TilePlace[], tile: TilePlace, direction: 1 | -1): TilePlace {
  const inTheWay = places
    .filter((other) => overlap({ ...other, y: tile.y, h: 1 }, tile) && (other.y - tile.y) * direction > 0)
    .sort((one, other) => (one.y - other.y) * direction);
  return inTheWay[0] ?? tile;
}

const overlap = (one: TilePlace, other: TilePlace): boolean =>
  one.x < other.x + other.w &&
  other.x < one.x + one.w &&
  one.y < other.y + other.h &&
  other.y < one.y + one.h;

function isPlace(value: unknown): value is TilePlace {
  const { i, x, y, w, h } = (value ?? {}) as TilePlace;
  const fits = [x, y, w, h].every((length) => Number.isInteger(length) && length >= 0);
  return typeof i === "string" && fits && w > 0 && h > 0 && x + w <= COLUMNS;
}

import type { Surroundings } from "../working-database/open-folders.ts";
import type { BlockPlace, VaultBlocks } from "./vault-blocks.ts";

export interface FoundSurroundings {
  readonly surroundings?: Surroundings;
  /** They come along, though nobody has chosen them. */
  readonly containers: readonly BlockPlace[];
}

/**
 * Finds out what the chosen blocks lie in, up to the nearest container of them all: entries of several folders stay apart,
 * and parts of one entry stay together.
 */
export function findSurroundings(
  vault: VaultBlocks,
  datastore: number,
  roots: readonly BlockPlace[],
): FoundSurroundings {
  const known = climb(vault, datastore, roots);
  const paths = [...new Set(roots.map(({ container }) => container))].map((id) => pathTo(id, known));
  const [first = []] = paths;
  const isShared = (place: BlockPlace, level: number) => paths.every((path) => path[level] === place);
  const firstOwn = first.findIndex((place, level) => !isShared(place, level));
  const shared = firstOwn < 0 ? first : first.slice(0, firstOwn);
  const nearest = shared.at(-1);
  if (!nearest) return { containers: paths.flat() };
  const above = vault.readNames(shared.slice(0, -1).map(({ _id }) => _id));
  return {
    surroundings: { nearest: nearest._id, isOfOne: roots.length === 1, above },
    containers: [nearest, ...paths.flatMap((path) => path.slice(shared.length))],
  };
}

function climb(vault: VaultBlocks, datastore: number, roots: readonly BlockPlace[]): Map<number, BlockPlace> {
  const known = new Map<number, BlockPlace>();
  let level = roots;
  while (level.length > 0) {
    const containers = new Set(level.flatMap(({ container }) => container ?? []));
    const unknown = [...containers].filter((id) => !known.has(id));
    level = vault.findPlaces(unknown).filter((place) => place.datastore === datastore);
    for (const place of level) known.set(place._id, place);
  }
  return known;
}

/** From the outermost container to this one. */
function pathTo(id: number | null, known: ReadonlyMap<number, BlockPlace>): BlockPlace[] {
  const path = new Set<BlockPlace>();
  let place = known.get(id ?? Number.NaN);
  while (place && !path.has(place)) {
    path.add(place);
    place = known.get(place.container ?? Number.NaN);
  }
  return [...path].reverse();
}

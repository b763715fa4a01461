import type { Bounds, WindowOptions } from "../api/window.ts";

const DEFAULT_SIZE = { width: 800, height: 600 };

/** Where a window with these options goes: whole on the screen that shows most of it, centred if nothing else is said. */
export function placeOnScreen(
  { x, y, width = DEFAULT_SIZE.width, height = DEFAULT_SIZE.height, center }: WindowOptions,
  workAreas: readonly Bounds[],
): Bounds {
  const [primary = { x: 0, y: 0, width, height }] = workAreas;
  const isPlaced = !center && x !== undefined && y !== undefined;
  const area = isPlaced ? largestOverlap({ x, y, width, height }, workAreas, primary) : primary;
  const size = { width: Math.min(width, area.width), height: Math.min(height, area.height) };
  const wished = isPlaced
    ? { x, y }
    : { x: area.x + (area.width - size.width) / 2, y: area.y + (area.height - size.height) / 2 };
  return {
    x: Math.round(clamp(wished.x, area.x, area.x + area.width - size.width)),
    y: Math.round(clamp(wished.y, area.y, area.y + area.height - size.height)),
    width: Math.round(size.width),
    height: Math.round(size.height),
  };
}

function largestOverlap(bounds: Bounds, areas: readonly Bounds[], fallback: Bounds): Bounds {
  const best = areas.toSorted((one, other) => overlap(bounds, other) - overlap(bounds, one))[0];
  return best && overlap(bounds, best) > 0 ? best : fallback;
}

function overlap(one: Bounds, other: Bounds): number {
  const width = Math.min(one.x + one.width, other.x + other.width) - Math.max(one.x, other.x);
  const height = Math.min(one.y + one.height, other.y + other.height) - Math.max(one.y, other.y);
  return Math.max(width, 0) * Math.max(height, 0);
}

function clamp(value: number, lowest: number, highest: number): number {
  return Math.min(Math.max(value, lowest), highest);
}

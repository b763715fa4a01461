/*
 * Works out a window's bounds in three steps: choose a display, shrink the size to its work area,
 * then pull the position inside that area.
 */
import type { Display } from "../api/shell.ts";
import type { Bounds, WindowOptions } from "../api/window.ts";
import { nearestDisplay } from "../services/displays.ts";

const DEFAULT_SIZE = { width: 800, height: 600 };

/** Where a window with these options goes: whole on the nearest display, centred if nothing else is said. */
export function placeOnScreen(
  { x, y, width = DEFAULT_SIZE.width, height = DEFAULT_SIZE.height, center }: WindowOptions,
  displays: readonly Display[],
): Bounds {
  // One coordinate alone is no place: unless both are given, the window is centred on the first
  // display.
  const isPlaced = !center && x !== undefined && y !== undefined;
  const display = isPlaced ? nearestDisplay({ x, y, width, height }, displays) : displays[0];
  // Without a display the area is just as large as the window, so the clamps leave only 0, 0.
  const area = display?.workArea ?? { x: 0, y: 0, width, height };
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

/**
 * Needs lowest <= highest, which holds because the size was cut to the area first.
 */
function clamp(value: number, lowest: number, highest: number): number {
  return Math.min(Math.max(value, lowest), highest);
}

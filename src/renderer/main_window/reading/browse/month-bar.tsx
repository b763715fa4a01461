/*
 * Shows a bar that stays at the top of the list and names the month of the topmost row or, inside
 * a folder, the title of its parent.
 */
import { useSyncExternalStore } from "react";
import { titleOf } from "../../../../../shared/reading/title-of.ts";
import type { Store } from "../../bridge/store.ts";
import type { Entry } from "./block-rows.ts";
import { nameMonth, type TimeField, timeIn } from "./month-marks.ts";
import type { RowTree } from "./row-tree.ts";
import type { RowPlace } from "./row-window.ts";

interface MonthBarProps {
  readonly tree: RowTree<Entry>;
  readonly place: Store<RowPlace>;
  readonly height: number;
  readonly timeField: TimeField;
}

/** Says in which month or folder one is, in the place of the month's own heading. */
export function MonthBar({ tree, place, height, timeField }: MonthBarProps) {
  // The snapshot is a string, so scrolling within one month redraws nothing. Rows that haven't
  // come give an empty name.
  const name = useSyncExternalStore(place.subscribe, () => {
    const placed = tree.at(place.value.index);
    if (!placed) return "";
    if (placed.parentId === null) return placed.row ? nameMonth(timeIn(placed.row, timeField)) : "";
    const parent = tree.at(tree.indexOf(placed.parentId) ?? -1)?.row;
    return parent ? titleOf(parent) : "";
  });
  // The negative margin cancels the bar's height, so it takes no room and lies over the first
  // heading.
  return (
    <div
      aria-hidden
      style={{ height, marginBottom: -height }}
      className="sticky top-0 z-10 flex items-end bg-surface-0 px-4 pb-1.5 text-xs font-medium text-text-tertiary"
    >
      <span className="truncate">{name}</span>
    </div>
  );
}

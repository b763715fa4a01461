/*
 * Drives RowWindow with no element attached, so its room stays at the usual 800 pixels and no
 * scroll events occur. Rows go in through arrange and show, and the results are read from the
 * stores for place, unseen and drawn.
 */
import { describe, expect, it } from "vitest";
import { Store } from "../../bridge/store.ts";
import { RowLayout } from "./row-layout.ts";
import { LIST_START, listDrawn, RowWindow } from "./row-window.ts";

const ROW = 32;
const HEADING = 30;

function openWindow(layout: RowLayout, place = LIST_START): RowWindow {
  const window = new RowWindow(new Store(place), 0);
  // The count of moved rows equals the constructor's 0, so this takes over the layout without
  // shifting the place or adding unseen rows.
  window.arrange(layout, 0, { covered: HEADING });
  return window;
}

describe("what one reads keeps its place", () => {
  it("when rows come above it", () => {
    const window = openWindow(new RowLayout(1000, ROW, [0, 400], HEADING));
    window.show(500, "start");
    const { hidden } = window.place.value;
    // Seven rows more above turn row 500 into 507 and the heading at 400 into one at 407.
    window.arrange(new RowLayout(1007, ROW, [0, 3, 407], HEADING), 7, { covered: HEADING });
    expect(window.place.value).toEqual({ index: window.place.value.index, hidden });
    expect([window.isInSight(507), window.isInSight(506), window.unseen.value]).toEqual([true, false, 7]);
  });

  it("also at the top, whose new rows wait until somebody looks", () => {
    const window = openWindow(new RowLayout(1000, ROW, [0], HEADING));
    // The start's hidden part of minus infinity is raised to -30 here, which puts row 3 right
    // below the covered strip.
    window.arrange(new RowLayout(1003, ROW, [0], HEADING), 3, { covered: HEADING });
    expect([window.isInSight(3), window.isInSight(2), window.unseen.value]).toEqual([true, false, 3]);
    window.show(0);
    expect([window.isInSight(0), window.unseen.value]).toEqual([true, 0]);
  });

  it("when headings above it become known", () => {
    const window = openWindow(new RowLayout(1000, ROW), { index: 500, hidden: 5 });
    window.arrange(new RowLayout(1000, ROW, [0, 100, 200], HEADING), 0, { covered: HEADING });
    expect(window.place.value).toEqual({ index: 500, hidden: 5 });
  });
});

it("draws every row in sight once, in the order of reading", () => {
  const window = openWindow(new RowLayout(1_000_000, ROW));
  // With 56 slots for 56 consecutive rows, the remainder by 56 gives each row its own slot even
  // after far jumps.
  for (const index of [0, 777_777, 999_999, 3]) {
    window.show(index, "center");
    const drawn = listDrawn(window.drawn.value);
    const indexes = drawn.map((row) => row.index);
    expect(indexes).toContain(index);
    expect(indexes).toEqual(indexes.toSorted((one, other) => one - other));
    expect(new Set(drawn.map(({ slot }) => slot)).size).toBe(drawn.length);
  }
});

import { afterAll, beforeAll, beforeEach, describe, expect, it } from "vitest";
import { FakeDesktop } from "./testing/fake-desktop.ts";
import { WindowBoundsCalculator } from "./window-bounds-calculator.ts";

const display = (id: string, x: number, y: number, width: number, height: number) => ({
  id,
  workArea: { x, y, width, height },
});
const bounds = (x: number, y: number, width: number, height: number) => ({ x, y, width, height });

describe("WindowBoundsCalculator", () => {
  let desktop: FakeDesktop;
  beforeAll(() => {
    desktop = new FakeDesktop();
  });
  beforeEach(() => {
    desktop.displays = [display("first", 0, 0, 1920, 1080), display("second", 1920, 25, 1440, 875)];
  });
  afterAll(() => desktop.shutdown());

  it.each([
    [undefined, 80, bounds(192, 108, 1536, 864)],
    ["second", 80, bounds(2064, 112, 1152, 700)],
    ["gone", 50, bounds(480, 270, 960, 540)],
    ["first", 0, bounds(100, 100, 1024, 768)],
  ])("gives display %j at %d %% the bounds %j", (id, percent, expected) => {
    expect(WindowBoundsCalculator.calculateDefaultBounds(id, percent)).toEqual(expected);
  });

  it.each([
    [
      "a small window grows",
      bounds(100, 100, 300, 300),
      { minWidth: 800, minHeight: 600 },
      bounds(100, 100, 800, 600),
    ],
    ["a window comes back whole", bounds(1500, -40, 800, 600), {}, bounds(1120, 0, 800, 600)],
    ["a window too wide keeps its right edge", bounds(0, 0, 2000, 500), {}, bounds(-80, 0, 2000, 500)],
    [
      "a window nowhere is centred on the first display",
      bounds(-5000, 0, 800, 600),
      {},
      bounds(560, 240, 800, 600),
    ],
    ["a ratio needs a limit of height", bounds(0, 0, 800, 500), { aspectRatio: 2 }, bounds(0, 0, 800, 500)],
    [
      "a ratio sets the height",
      bounds(0, 0, 800, 500),
      { aspectRatio: 2, maxHeight: 600 },
      bounds(0, 0, 800, 400),
    ],
  ])("%s", (_case, given, constraints, expected) => {
    expect(WindowBoundsCalculator.validateBounds(given, constraints)).toEqual(expected);
  });
});

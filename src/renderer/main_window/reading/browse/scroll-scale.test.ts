/*
 * Feeds ScrollScale plain numbers in place of a real element's scroll position. The high list
 * takes 32,000,000 pixels in an element of 8,000,000, so its middle has to be compressed while
 * both ends keep their true distances.
 */
import { describe, expect, it } from "vitest";
import { ScrollScale } from "./scroll-scale.ts";

const HEIGHT = 32_000_000;
const VIEWPORT = 800;

function scaleOf(height: number): ScrollScale {
  const scale = new ScrollScale();
  scale.resize(height, VIEWPORT);
  return scale;
}

describe("a list that is higher than an element can be", () => {
  it("is reached as a whole by its scrollbar", () => {
    const scale = scaleOf(HEIGHT);
    const longest = ScrollScale.elementHeight(HEIGHT) - VIEWPORT;
    // Quarters are too far apart to pass for steps. At one half, 3,999,600 in the element becomes
    // 15,999,600 in the list.
    const places = [0, 0.25, 0.5, 0.75, 1].map((share) => {
      scale.follow(share * longest);
      return scale.top / (HEIGHT - VIEWPORT);
    });
    expect(places[0]).toBe(0);
    expect(places[2]).toBeCloseTo(0.5);
    expect(places[4]).toBe(1);
    expect(places).toEqual(places.toSorted());
  });

  it("moves by as much as the wheel turns, and ends where the scrollbar ends", () => {
    const scale = scaleOf(HEIGHT);
    // Starting in the compressed middle makes the steps cross into the last 500,000 pixels.
    let elementTop = scale.moveTo(HEIGHT - 3_000_000);
    while (scale.top < HEIGHT - VIEWPORT) {
      const before = scale.top;
      elementTop = Math.min(elementTop + 1000, ScrollScale.elementHeight(HEIGHT) - VIEWPORT);
      // When follow answers false, the element is set anew, as RowWindow does.
      if (!scale.follow(elementTop)) elementTop = scale.moveTo(scale.top);
      expect(scale.top - before).toBeGreaterThan(0);
      expect(scale.top - before).toBeLessThanOrEqual(1000);
    }
    expect(elementTop).toBe(ScrollScale.elementHeight(HEIGHT) - VIEWPORT);
  });

  it("stays where it is when the scrollbar is set right", () => {
    const scale = scaleOf(HEIGHT);
    // HEIGHT itself lies past the last place, so it's limited to HEIGHT - VIEWPORT.
    for (const top of [0, 12_345, 500_001, 16_000_000, HEIGHT - 500_000, HEIGHT]) {
      const elementTop = scale.moveTo(top);
      expect(scale.follow(elementTop)).toBe(true);
      expect(scale.top).toBe(Math.min(top, HEIGHT - VIEWPORT));
    }
  });
});

it("a shorter list scrolls as any other element", () => {
  const scale = scaleOf(100_000);
  scale.follow(70_000);
  expect([scale.top, scale.shift]).toEqual([70_000, 0]);
});

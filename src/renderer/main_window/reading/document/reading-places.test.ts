import { expect, it, vi } from "vitest";

const navigation = { currentEntry: { key: "first" } };
const history: { state?: unknown } = {};
const kestrune = { on: vi.fn(), request: vi.fn() };
vi.stubGlobal("window", {
  kestrune,
  navigation,
  history,
  location: { hash: "#/browse" },
  addEventListener: vi.fn(),
});
vi.stubGlobal("localStorage", { setItem: vi.fn() });
/**
 * Imported only after the globals are stubbed; a static import would be hoisted above the stubs.
 */
const { beginVisit, findReadingPlace, keepReadingPlace } = await import("./reading-places.ts");
const { toDayText } = await import("../../formats/times.ts");

it("Whoever opens a text again goes on where it was left, and a link to a part of it leads there", () => {
  const place = { id: 7, offset: 20 };
  keepReadingPlace(beginVisit("vault", 1, undefined), place);
  navigation.currentEntry.key = "second";
  // A link to block 1 names the root itself and counts as no link, so it finds the kept place.
  // Block 4 is a real link and leads to itself.
  const visits = [undefined, 1, 4].map((at) => beginVisit("vault", 1, at));
  expect(visits.map(findReadingPlace)).toEqual([place, place, undefined]);
});

it("What opens at the latest does so again, and what opens at the next event only on another day", () => {
  const place = { id: 7, offset: 20 };
  const today = { ...place, day: toDayText(Date.now()) };
  const thatDay = { ...place, day: "2024-05-01" };
  // A new key for each return misses the places kept by step, so that only the one kept for the
  // next visit can answer.
  const found = [null, today, thatDay].map((next, index) => {
    navigation.currentEntry.key = `left ${index}`;
    keepReadingPlace(beginVisit("vault", 2, undefined), place, next);
    navigation.currentEntry.key = `next ${index}`;
    return findReadingPlace(beginVisit("vault", 2, undefined));
  });
  expect(found).toEqual([undefined, today, undefined]);
});

it("Finds that are shown as they were left lead to the one that was read last, and to no other", () => {
  const place = { id: 7, offset: 20 };
  keepReadingPlace(beginVisit("vault", 3, 6, "tea"), place);
  navigation.currentEntry.key = "later";
  // Matches the stubbed location hash, which marks the finds as shown the way they were left.
  history.state = { asLeft: "#/browse" };
  const found = [6, 8].map((at) => findReadingPlace(beginVisit("vault", 3, at, "tea")));
  expect(found).toEqual([expect.objectContaining(place), undefined]);
});

/*
 * Holds findPlaces to its three cases: nothing stored, tiles arranged by the user, and a stored
 * copy of the former standard.
 */
import { expect, it } from "vitest";
import { findPlaces } from "./find-places.ts";

it("Home begins with what one can go on with, as soon as there is something", () => {
  expect(findPlaces(null, true)[0]).toMatchObject({ i: "go-on", x: 0, y: 0 });
  expect(findPlaces(null, false)[0]).toMatchObject({ i: "over-time", x: 0, y: 0 });
});

it("Tiles that were arranged stay where they are", () => {
  const arranged = [
    { i: "trend", x: 0, y: 0, w: 3, h: 4 },
    { i: "entries", x: 3, y: 0, w: 3, h: 6 },
    { i: "looking-back", x: 0, y: 4, w: 3, h: 5 },
    { i: "over-time", x: 0, y: 9, w: 6, h: 3 },
    { i: "sources", x: 0, y: 12, w: 2, h: 4 },
    { i: "activity", x: 2, y: 12, w: 2, h: 4 },
  ];
  // The first of them is "trend". Its position and size are expected again under the name "go-on".
  const [growth, ...others] = arranged;
  // Compares by name, since the order of the list doesn't matter here.
  const byName = (places: readonly { i: string }[]) => new Map(places.map((place) => [place.i, place]));
  expect(byName(findPlaces(arranged, false))).toEqual(byName([{ ...growth, i: "go-on" }, ...others]));
});

it("Tiles that were put back before follow the new standard", () => {
  // Has to match FORMER_STANDARD in the order of tiles and of keys, because findPlaces compares
  // the two as JSON.
  const putBack = [
    { i: "over-time", x: 0, y: 0, w: 6, h: 3 },
    { i: "entries", x: 0, y: 3, w: 4, h: 6 },
    { i: "looking-back", x: 4, y: 3, w: 2, h: 6 },
    { i: "sources", x: 0, y: 9, w: 2, h: 4 },
    { i: "activity", x: 2, y: 9, w: 2, h: 4 },
    { i: "trend", x: 4, y: 9, w: 2, h: 4 },
  ];
  expect(findPlaces(putBack, true)).toEqual(findPlaces(null, true));
});

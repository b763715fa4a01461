/*
 * Checks placeOfHeading against one list of five headings, with names written in several ways.
 */
import { expect, it } from "vitest";
import { placeOfHeading } from "./place-of-heading.ts";

it.each([
  ["Temples & shrines", 1],
  ["temples--shrines", 1],
  ["Kyoto#Über uns", 2],
  ["über-uns", 2],
  ["costs", 0],
  ["costs-1", 3],
  ["2024-1", 4],
  ["gone", -1],
])("finds the heading that a link calls %j", (name, place) => {
  // “Costs” stands at 0 and 3, so "costs-1" gives 3, while "2024-1" equals a whole heading and
  // gives 4.
  expect(placeOfHeading(["Costs", "Temples & shrines", "Über uns", "Costs", "2024-1"], name)).toBe(place);
});

import { expect, it } from "vitest";
import { placeOf } from "./place-of.ts";
import { parseRoute } from "./route.ts";

it.each([
  ["", ""],
  ["#/ask/t1?at=m2", "ask"],
  ["#/settings/models", "settings"],
  ["#/sources", "sources"],
  ["#/sources/7/history/12", "browse/7"],
  ["#/browse/7/123?filter=tide", "browse/7"],
  ["#/browse/7/123?in=all", "browse"],
  ["#/projects/3/sources", "projects/3"],
  ["#/collections/4?read=uid", "collections/4"],
])("%s belongs to the place “%s”", (address, place) => expect(placeOf(parseRoute(address))).toBe(place));

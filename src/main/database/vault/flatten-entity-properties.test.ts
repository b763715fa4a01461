import { expect, it } from "vitest";
import { flattenEntityProperties } from "./flatten-entity-properties.ts";

function nested(depth: number): unknown {
  return depth === 0 ? "deep" : [nested(depth - 1)];
}

it.each<[string, unknown, string]>([
  ["the same text once, trimmed", { a: " Ann ", b: "Ann\u00a0" }, "Ann"],
  ["lists with their lists", ["a", "b", ["a", "c"]], "a\nb\nc"],
  ["keys in their order", JSON.parse('{"2":"two","1":"one","b":"last"}'), "one\ntwo\nlast"],
  ["dates", { sent: new Date(0), broken: new Date("?") }, "1970-01-01T00:00:00.000Z"],
  [
    "numbers that people search for",
    { orderNumber: 4711, ISBN: 978, publication: { year: 1e21 } },
    "4711\n978\n1e+21",
  ],
  ["no other numbers", { width: 640, latitude: 1.5, id: Number.NaN }, ""],
  ["nothing without a text", { isRead: true, empty: {}, blank: " ", missing: null }, ""],
  ["twenty levels", nested(20), "deep"],
  ["no further level", nested(21), ""],
])("gives %s", (_, properties, text) => {
  expect(flattenEntityProperties(properties)).toBe(text);
});

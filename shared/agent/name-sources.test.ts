/*
 * Checks how handles in an answer become the numbers that a reader sees, and which of them count
 * as sources.
 */
import { expect, it } from "vitest";
import { listCitedEntries } from "./list-cited-entries.ts";
import { nameSources } from "./name-sources.ts";

it("names the sources of a copied answer, and leaves alone what is none", () => {
  const cited = new Map([
    ["S4", { number: 1, blockId: "7", title: "Spring" }],
    ["S2", { number: 2, blockId: "8", title: "Herbs" }],
    ["S9", { number: 3 }],
  ]);
  // S9 has no `blockId`, so its brackets stay and it gets no name. Numbers follow the map, not the
  // text: "[S2, S4]" becomes "[2, 1]".
  expect(nameSources("Basil [S4], mint [S2, S4], row[S9].", cited)).toBe(
    "Basil [1], mint [2, 1], row[S9].\n\n[1] Spring\n[2] Herbs",
  );
  expect(nameSources("Plain [S1].", new Map())).toBe("Plain [S1].");
});

it("counts only real sources, as soon as they are known", () => {
  const sources = { S2: { blockId: "8" }, S4: { blockId: "7" } };
  const count = (known?: typeof sources) =>
    [...listCitedEntries(["S4", "S9", "S2"], known)].map(([handle, { number }]) => `${handle}: ${number}`);
  expect(count(sources)).toEqual(["S4: 1", "S2: 2"]);
  // Without sources nothing can be ruled out, so S9 takes number 2 and S2 moves to 3.
  expect(count()).toEqual(["S4: 1", "S9: 2", "S2: 3"]);
});

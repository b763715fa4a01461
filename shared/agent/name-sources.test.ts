import { expect, it } from "vitest";
import { nameSources } from "./name-sources.ts";

it("names the sources of a copied answer, and leaves alone what is none", () => {
  const cited = new Map([
    ["S4", { number: 1, blockId: "7", title: "Spring" }],
    ["S2", { number: 2, blockId: "8", title: "Herbs" }],
    ["S9", { number: 3 }],
  ]);
  expect(nameSources("Basil [S4], mint [S2, S4], row[S9].", cited)).toBe(
    "Basil [1], mint [2, 1], row[S9].\n\n[1] Spring\n[2] Herbs",
  );
  expect(nameSources("Plain [S1].", new Map())).toBe("Plain [S1].");
});

/*
 * Checks when files are split up by the sources that know them.
 */
import { expect, it } from "vitest";
import type { UiDatastore } from "../../../../../shared/data-grid/ui-datastore.ts";
import { separateKnown } from "./separate-known.ts";

// Two known paths each get a group, ahead of the rest. With one known path, all stay in one group.
it.each([
  ["each by itself, and the others together", ["/a.vcf", "/c.vcf"], [["/a.vcf"], ["/c.vcf"], ["/b.vcf"]]],
  ["together when a single source knows one", ["/a.vcf", ""], [["/a.vcf", "/b.vcf", "/c.vcf"]]],
])("brings in files that sources know %s", (_, places, expected) => {
  const datastores = places.map((sourceUri) => ({ sourceUri }) as UiDatastore);
  expect(separateKnown(["/a.vcf", "/b.vcf", "/c.vcf"], datastores)).toEqual(expected);
});

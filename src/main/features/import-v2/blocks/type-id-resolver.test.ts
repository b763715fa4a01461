import { expect, it } from "vitest";
import { openTempVault } from "./testing/open-temp-vault.ts";
import { TypeIdResolver } from "./type-id-resolver.ts";

it("finds the ids of names and adds each new name once", async () => {
  const client = await openTempVault();
  const resolver = new TypeIdResolver();
  const quote = resolver.getOrCreateTypeIdSync(client.db, "annotation_block_types", "quote");
  expect(await resolver.getOrCreateTypeId(client, "annotation_block_types", "quote")).toBe(quote);
  expect(resolver.getCacheStats()).toEqual({ hits: 1, misses: 1, size: 1 });

  resolver.clearCache();
  const ids = await resolver.getOrCreateTypeIds(client, "annotation_block_types", ["code", "quote", "code"]);
  expect(Object.fromEntries(ids)).toEqual({ quote, code: quote + 1 });
});

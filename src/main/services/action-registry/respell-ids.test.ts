/*
 * Checks that respellIds changes only rejected id fields: 38 becomes "38" and "2" becomes 2, while
 * "all" isn't numeric and limit isn't named as an id.
 */
import { expect, it } from "vitest";
import { z } from "zod";
import { respellIds } from "./respell-ids.ts";

it("spells ids as an action takes them, and nothing else", () => {
  const schema = z.object({
    blockId: z.string(),
    scope: z.object({ datastoreIds: z.array(z.int()) }),
    limit: z.int(),
  });
  const input = { blockId: 38, scope: { datastoreIds: ["2", 3, "all"] }, limit: "5" };
  expect(respellIds(input, schema.safeParse(input).error!.issues)).toEqual({
    blockId: "38",
    scope: { datastoreIds: [2, 3, "all"] },
    limit: "5",
  });
});

import { expect, it } from "vitest";
import { describeFinds } from "./describe-finds.ts";

it.each([
  [1, true, "1 message"],
  [1200, true, "1,200 messages"],
  [4800, false, "More than 100 messages"],
  [3, false, "At least 3 messages"],
])("tells of %s found entries", (count, isAll, text) => {
  expect(describeFinds({ count, isAll }, ["message", "messages"])).toBe(text);
});

import { expect, it } from "vitest";
import { describeFinds } from "./describe-finds.ts";

it.each([
  [1, true, ["mbox"], "1 message"],
  [498, true, ["mbox", "outlook-pst"], "498 messages"],
  [1200, true, ["mbox", "chatgpt"], "1,200 entries"],
  [4800, false, ["mbox"], "More than 100 messages"],
  [3, false, ["mbox"], "At least 3 messages"],
])("tells of %s found entries", (count, isAll, datasourceNames, text) => {
  expect(describeFinds({ count, isAll, datasourceNames })).toBe(text);
});

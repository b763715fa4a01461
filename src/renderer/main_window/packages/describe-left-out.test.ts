/*
 * Checks the sentences about passages beyond a package's limit and about passages whose end was
 * cut off.
 */
import { expect, it } from "vitest";
import { describeCutOff, describeLeftOut } from "./describe-left-out.ts";

const NOTHING = { selected: 0, deduped: 0, included: 0, denied: 0, missing: 0, disabled: 0, tombstoned: 0 };

// Exactly 1,000 leaves nothing over, and 1,001 leaves 1. With 12,000 the rest is 11,000, above the
// 9,000 that are counted, so only “Over 9,000” is said.
it.each([
  [1_000, []],
  [1_001, ["1 more at the end: a package holds 1,000 passages"]],
  [12_000, ["Over 9,000 more at the end: a package holds 1,000 passages"]],
])("names what has no room: %i", (included, expected) => {
  expect(describeLeftOut({ sourceAccounting: { ...NOTHING, included }, leftOut: [] }, [])).toEqual(expected);
});

it("names the passages of which the end was cut off", () => {
  const losses = [
    "Omitted 2 source(s) because maxSources was reached.",
    "Source S2 content was truncated.",
    "Source S10 content was truncated.",
  ];
  // S10 has no title, so it is counted but not named. S1 has one but wasn't truncated, so “Short”
  // must not appear.
  const citation = { sourceId: "block:1", blockId: "1", sourceUid: "1", uri: "" };
  const citations = { S1: { ...citation, title: "Short" }, S2: { ...citation, title: "Log" }, S10: citation };
  expect(describeCutOff(losses, citations)).toEqual(["The end of 2 long passages: “Log”"]);
  expect(describeCutOff(losses)).toEqual(["The end of 2 long passages"]);
  expect(describeCutOff(losses.slice(0, 1))).toEqual([]);
});

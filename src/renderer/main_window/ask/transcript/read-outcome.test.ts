/*
 * Checks that the wrapping of outside assistants is taken off, and that structured content wins
 * over words.
 */
import { expect, it } from "vitest";
import { readOutcome } from "./read-outcome.ts";

const found = { structuredContent: { results: [] } };
/**
 * Has no output, so undefined is shown rather than the wrapping itself.
 */
const kept = { status: "completed", success: true, vendorCallId: null };

it.each([
  ["as it was told", { content: [{ type: "text", text: "None" }], ...found }, found],
  ["in words alone", { content: [{ type: "text", text: "None" }] }, "None"],
  ["as it is kept", { ...kept, output: found }, found],
  ["too large to be kept", kept, undefined],
  ["to our own assistant", { ...found, text: "None" }, { ...found, text: "None" }],
])("shows what a tool gave back %s", (_, result, shown) => {
  expect(readOutcome(result)).toEqual(shown);
});

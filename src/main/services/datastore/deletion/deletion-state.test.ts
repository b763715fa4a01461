/*
 * Checks that the ledger parser answers unusable text with undefined and keeps just the valid
 * parts of a record: in the last row "now", the step `files` and the counts without
 * `rootBlockCount` drop out.
 */
import { expect, it } from "vitest";
import { parseDeletionStateLedger } from "./deletion-state.ts";

it.each([
  ["no ledger", undefined, undefined],
  ["something that is no text", 7, undefined],
  ["damaged text", "{", undefined],
  ["text without a record", "null", undefined],
  ["an empty record", "{}", { startedAt: 0, triggeredBy: "unknown", steps: {} }],
  [
    "unknown steps and odd times",
    '{"startedAt":5,"triggeredBy":"user","steps":{"blocks":"now","graph":8,"files":9},"counts":{"blockCount":1}}',
    { startedAt: 5, triggeredBy: "user", steps: { graph: 8 } },
  ],
])("reads %s without failing", (_, stored, ledger) => {
  expect(parseDeletionStateLedger(stored)).toEqual(ledger);
});

/*
 * Checks the short name of a run's end together with its explanation, both from the same error
 * text.
 */
import { expect, it } from "vitest";
import { INTERRUPTED_RUN } from "../../../../../shared/scheduler/interrupted-run.ts";
import { explainRun, nameEnd } from "./explain-run.ts";

// Only the first row gives a fourth value; the others count as failed runs through the default.
it.each([
  ["1 file is missing.", "Incomplete", "1 file is missing.", true],
  ["HITL approval rejected for action 'note.tidy'", "Refused", "You refused it."],
  ["HITL approval timed out for action 'note.tidy'", "Refused", "Nobody answered in time."],
  [INTERRUPTED_RUN, "Interrupted", "Kestrune was closed before it was done."],
  ["Import 7 timed out", "Failed", "It took long, and went on by itself. How it ended stands under Imports."],
])("tells how a run ended: %s", (error, end, explanation, success = false) => {
  expect([nameEnd({ success, error }), explainRun(error)]).toEqual([end, explanation]);
});

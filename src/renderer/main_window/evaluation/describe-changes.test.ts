/*
 * Checks the sentences on an update: the noun comes once, removed entries get a sentence of their
 * own, and singular and plural follow each count.
 */
import { expect, it } from "vitest";
import type { EvaluationReport } from "../../../../shared/imports/evaluation-report.ts";
import { describeChanges } from "./describe-changes.ts";

it("tells how an update differs", () => {
  const describe = (added: number, modified: number, deleted: number, importType = "update") => {
    const entries = { added, changed: modified, removed: deleted };
    const report = { entries, importType } as EvaluationReport;
    return describeChanges(report, ["chat", "chats"]).map(({ text }) => text);
  };
  expect(describe(1, 3, 1)).toEqual([
    "1 chat is new, 3 have changed.",
    "1 earlier chat is not in this export, and has been removed.",
  ]);
  expect(describe(0, 1, 0)).toEqual(["1 chat has changed."]);
  // Neither an update without changes nor a first import, even with 5 new entries, has anything to
  // tell.
  expect([...describe(0, 0, 0), ...describe(5, 0, 0, "import")]).toEqual([]);
});

import { expect, it } from "vitest";
import type { EvaluationReport } from "../../../../shared/imports/evaluation-report.ts";
import { describeArrival, describeChanges } from "./describe-arrival.ts";

const CHATS = ["chat", "chats"] as const;

it.each([
  [93, 93, "All 93 chats arrived.", false],
  [1, 4, "The chat arrived.", false],
  [1200, 1198, "1,198 of 1,200 chats arrived.", true],
  [0, undefined, "The source held no chats.", false],
  [12, undefined, "12 chats were found in the source.", false],
  [undefined, 1, "1 chat arrived.", false],
])("tells of %s found and %s arrived", (found, arrived, text, isFlaw) => {
  expect(describeArrival(found, arrived, CHATS)).toEqual({ text, isFlaw });
});

it("tells how an update differs", () => {
  const describe = (added: number, modified: number, deleted: number, importType = "update") => {
    const activity = {
      ...{ rootBlocksAdded: added, rootBlocksModified: modified, rootBlocksDeleted: deleted },
    };
    const report = { activity, importType } as EvaluationReport;
    return describeChanges(report, CHATS).map(({ text }) => text);
  };
  expect(describe(1, 3, 1)).toEqual(["1 chat is new, 3 have changed, 1 is no longer there."]);
  expect(describe(0, 0, 2)).toEqual(["2 chats are no longer there."]);
  expect([...describe(0, 0, 0), ...describe(5, 0, 0, "import")]).toEqual([]);
});

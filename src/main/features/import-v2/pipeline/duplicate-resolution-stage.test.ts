/*
 * Runs the stage on a temporary database with repeated names, and checks which blocks stay, what
 * is counted and which progress is told.
 */
import { expect, it } from "vitest";
import { tempDbBlock } from "../framework/testing/open-temp-database.ts";
import { DuplicateResolutionStage } from "./duplicate-resolution-stage.ts";
import { stageRun } from "./testing/stage-context.ts";

it("leaves one block of each name, a root before all others", async () => {
  const { context, progress } = await stageRun();
  // Each of the 49 names comes twice in a row, so `x0` has the contents 0 and 1, and `x1` has 2
  // and 3. The first of each pair stays.
  const repeated = Array.from({ length: 49 }, (_, index) => `x${index}`).flatMap((name) => [name, name]);
  await context.tempDb.insertNewStateBlocksBatch([
    tempDbBlock("a", { content: "child", container: "b" }),
    tempDbBlock("a", { content: "root" }),
    tempDbBlock("a", { content: "later root" }),
    tempDbBlock("b"),
    ...repeated.map((name, index) => tempDbBlock(name, { content: `${index}`, container: "b" })),
  ]);

  await new DuplicateResolutionStage().execute(context);

  const kept = context.tempDb.all("SELECT source_uid, content FROM new_state ORDER BY id LIMIT 4");
  expect(kept).toEqual([
    { source_uid: "a", content: "root" },
    { source_uid: "b", content: "Text of b" },
    { source_uid: "x0", content: "0" },
    { source_uid: "x1", content: "2" },
  ]);
  // The 49 pairs and `a` make 50 names. Each pair loses one block and `a` loses two of its three:
  // 49 + 2 = 51.
  expect(context.stages.duplicateResolution).toEqual({
    duplicatesFound: 50,
    duplicatesResolved: 50,
    blocksRemoved: 51,
  });
  expect(context.warnings).toMatchObject([{ code: "DUPLICATES_RESOLVED" }]);
  // 20 + 50 / 10 = 25.
  expect(progress).toContain("25 Resolved 50 duplicate source_uids");
});

/*
 * Runs the hierarchy stage on small sets of blocks in a temporary database and checks the stored
 * rows, the provided metadata and the warnings. Each case hands its links to `place`, which
 * inserts them in the given order.
 */
import { expect, it } from "vitest";
import { tempDbBlock } from "../framework/testing/open-temp-database.ts";
import { HierarchyStage } from "./hierarchy-stage.ts";
import { stageRun } from "./testing/stage-context.ts";

type Link = readonly [sourceUid: string, container: string | null];

/**
 * Each returned row is the name, the level, the number of the block in the order of insertion from
 * 1, and then its ancestors from the root down.
 */
async function place(links: readonly Link[], refs = {}) {
  const { context } = await stageRun(refs);
  const blocks = links.map(([sourceUid, container]) => tempDbBlock(sourceUid, { container }));
  await context.tempDb.insertNewStateBlocksBatch(blocks);
  await new HierarchyStage().execute(context);
  const rows = context.tempDb.all<{
    source_uid: string;
    level: number;
    new_state_id: number;
    idPath: string;
  }>("SELECT * FROM hierarchy ORDER BY id");
  return {
    rows: rows.map((row) => [row.source_uid, row.level, row.new_state_id, ...JSON.parse(row.idPath)]),
    metadata: context.stages.hierarchy,
    warnings: context.warnings.map(({ code, message }) => [code, message]),
  };
}

it("places blocks below their parents, whatever the order in which they came", async () => {
  // The ancestors are stored as JSON that SQL puts together, so quotes, a line break and a
  // backslash show whether names are escaped.
  const quoted = 'a "quoted"\n\\ name';
  const { rows, metadata, warnings } = await place([
    ["leaf", quoted],
    ["other", null],
    [quoted, "root"],
    ["root", null],
    ["second leaf", quoted],
  ]);
  // Sorted by level first and by arrival within a level: "other" came second and "root" fourth, so
  // they precede "leaf", which came first.
  expect(rows).toEqual([
    ["other", 1, 2],
    ["root", 1, 4],
    [quoted, 2, 3, "root"],
    ["leaf", 3, 1, "root", quoted],
    ["second leaf", 3, 5, "root", quoted],
  ]);
  expect(metadata).toEqual({ maxLevel: 3, rootCount: 2 });
  expect(warnings).toEqual([]);
});

it("makes roots of blocks that no root leads to", async () => {
  const { rows, metadata, warnings } = await place([
    ["root", null],
    ["lost", "unknown"],
    ["below lost", "lost"],
    ["one", "two"],
    ["two", "one"],
  ]);
  expect(rows).toEqual([
    ["root", 1, 1],
    ["lost", 1, 2],
    ["below lost", 1, 3],
    ["one", 1, 4],
    ["two", 1, 5],
  ]);
  // One true root and four orphans. "below lost" is a root as well, although its parent has a row.
  expect(metadata).toEqual({ maxLevel: 1, rootCount: 5 });
  expect(warnings).toEqual([
    ["ORPHAN_BLOCKS", "4 orphan blocks with invalid container references treated as roots"],
  ]);
});

it("keeps the first of the blocks that share a name, and says so", async () => {
  const { rows, warnings } = await place([
    ["root", null],
    ["root", null],
    ["child", "root"],
    // Would lead from the root back to itself.
    ["root", "child"],
  ]);
  expect(rows).toEqual([
    ["root", 1, 1],
    ["child", 2, 3, "root"],
  ]);
  // The second and the fourth block are dropped, which makes two, but their common name is told
  // once.
  expect(warnings).toEqual([
    ["DUPLICATE_SOURCE_UID", "2 duplicate source_uid block(s) ignored (first-writer-wins): root"],
  ]);
});

it("leaves the places to the vault when blocks are only parsed anew", async () => {
  const links: readonly Link[] = [
    ["root", null],
    ["child", "root"],
  ];
  const { rows, metadata } = await place(links, { isReparseMode: true });
  expect(rows).toEqual([
    ["root", 1, 1],
    ["child", 1, 2],
  ]);
  // Both rows have level 1, yet only the block without a container counts as a root.
  expect(metadata).toEqual({ maxLevel: 1, rootCount: 1 });
});

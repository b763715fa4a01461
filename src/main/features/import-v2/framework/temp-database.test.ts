/*
 * Checks what callers of TempDatabase may rely on, partly through its methods and partly through
 * raw SQL on the same connection. Apart from the one about a database that isn't open, each test
 * opens a database of its own, fills it and reads it back. Expected ids are plain literals because
 * rows of an empty table are numbered from 1 in the order of their insertion. A change to the
 * order of rows, the paging or the handling of null therefore shows up here first.
 */
import { describe, expect, it, vi } from "vitest";
import type { ImportEffect } from "./import-effect.ts";
import { TempDatabase } from "./temp-database.ts";
import { collect } from "./testing/collect.ts";
import { openTempDatabase, tempDbBlock } from "./testing/open-temp-database.ts";
import type { DiffType } from "./write-block-row.ts";

describe("the statements", () => {
  it("fail while the database is not open", async () => {
    // Built directly and not through the helper, which would hand out an open database.
    const database = new TempDatabase({ importId: "import-1", dbPath: ":memory:" });
    await expect(database.execute("SELECT 1")).rejects.toThrow("Temp database not initialized");
    const effect = { effectType: "file_create", targetId: "a" } as const;
    // The synchronous method throws within the call instead of rejecting a promise, hence the
    // function around it.
    expect(() => database.recordEffectsBatchSync([effect])).toThrow("Temp database not initialized");
    // An empty batch returns before it reaches the connection, so it must not throw even here.
    database.recordEffectsBatchSync([]);
  });

  it("of a batch tell what each changed, and all go when one fails", async () => {
    const database = await openTempDatabase();
    const insert =
      "INSERT OR IGNORE INTO hierarchy (source_uid, level, new_state_id, sequence) VALUES (?, 1, 1, 0)";
    const [first, again, read] = await database.batch([
      { sql: insert, args: ["a"] },
      { sql: insert, args: ["a"] },
      { sql: "SELECT source_uid FROM hierarchy" },
    ]);
    // The first insert changes one row, the same one again is ignored and changes none, and the
    // SELECT gives its rows.
    expect([first?.changes, again?.changes, read?.rows]).toEqual([1, 0, [{ source_uid: "a" }]]);

    // The second statement has one placeholder and gets two arguments, so it fails after "b" has
    // gone in. That a single row is left below shows that "b" was taken back with it.
    await expect(
      database.batch([
        { sql: insert, args: ["b"] },
        { sql: insert, args: [null, "too many"] },
      ]),
    ).rejects.toThrow();
    expect((await database.execute("SELECT * FROM hierarchy")).rows).toHaveLength(1);
  });
});

describe("the blocks of an import", () => {
  // The position gives each block its type: block-0, block-2 and block-3 count as changed, block-1
  // is unchanged and block-4 deleted.
  const diffTypes: DiffType[] = ["added", "unchanged", "modified", "added", "deleted"];

  it("come in pages of those that changed, while the caller writes between them", async () => {
    const database = await openTempDatabase();
    const uids = diffTypes.map((_, index) => `block-${index}`);
    await database.insertNewStateBlocksBatch(uids.map((uid) => tempDbBlock(uid, { is_boundary: true })));
    await database.batch(
      diffTypes.map((diffType, index) => ({
        sql: "INSERT INTO diff_result (source_uid, diff_type) VALUES (?, ?)",
        args: [uids[index], diffType],
      })),
    );
    const pages: string[][] = [];
    for await (const page of database.iterateChangedNewState(2)) {
      // Flags come back as 1 and 0 and the metadata as the text that was stored: rows are handed
      // out as the database holds them.
      expect(page[0]).toMatchObject({ is_boundary: 1, is_entry: 0, metadata: '{"version":1}' });
      pages.push(page.map((row) => row.source_uid));
      // Writes to the same database between two pages, which the paging has to allow.
      await database.execute("INSERT INTO parsed (source_uid) VALUES (?)", [page[0]?.source_uid]);
    }
    // Three changed blocks at a page size of 2 make one full page and a rest of one.
    expect(pages).toEqual([["block-0", "block-2"], ["block-3"]]);
    // An empty list of types means no blocks, not blocks of every type.
    expect(await collect(database.iterateChangedNewState(2, []))).toEqual([]);
    expect(await database.getDiffStats()).toEqual({ added: 2, modified: 1, deleted: 1, unchanged: 1 });
  });

  it("are kept once each: the oldest root, else the oldest", async () => {
    const database = await openTempDatabase();
    const rows = [
      ["rooted", "parent"],
      ["rooted", null],
      ["rooted", null],
      ["child", "parent"],
      ["child", "parent"],
      ["single", null],
      // Sorts before the next one by UTF-16 units, but after it in the database.
      ["\u{1f600}", null],
      ["\u{1f600}", null],
      ["\uff5e", null],
      ["\uff5e", null],
    ] as const;
    // The position of a row becomes its sequence, by which the last check tells the survivors.
    await database.insertNewStateBlocksBatch(
      rows.map(([uid, container], sequence) => tempDbBlock(uid, { container, sequence })),
    );
    // A page size of 1 makes every uid the cursor of the next query, so the last two test the
    // order across pages. In UTF-8 they begin with the bytes EF and F0, in UTF-16 with the units
    // FF5E and D83D, which sort the other way round.
    const duplicates = (await collect(database.iterateDuplicateSourceUids(1))).flat();
    expect(duplicates).toEqual(["child", "rooted", "\uff5e", "\u{1f600}"]);
    for (const uid of duplicates) await database.deleteDuplicateVictimsForSourceUid(uid);
    // The only row of a uid is the one to keep, so nothing is deleted.
    expect(await database.deleteDuplicateVictimsForSourceUid("single")).toBe(0);
    const kept = await database.execute("SELECT sequence FROM new_state ORDER BY id");
    // Of "rooted" the row at 1 stays, since the older one at 0 has a container; "child" has no
    // root and keeps 3. "single" keeps 5, and the last two uids keep their first rows, 6 and 8.
    expect(kept.rows.map((row) => row.sequence)).toEqual([1, 3, 5, 6, 8]);
  });
});

describe("the effects", () => {
  it("are undone from the newest to the oldest", async () => {
    const database = await openTempDatabase();
    const oldest = await database.recordEffect({ effectType: "file_create", targetId: "/a", filePath: "/a" });
    await database.recordEffectsBatch([
      { effectType: "block_insert", targetId: "b", previousState: null, newState: { id: 7 } },
      { effectType: "block_delete", targetId: "b", previousState: { id: 7 } },
    ]);
    const effects = await database.getEffectsForRollback();
    expect(effects.map(({ effectType }) => effectType)).toEqual([
      "block_delete",
      "block_insert",
      "file_create",
    ]);
    // A state given as null stays null, and any other comes back as JSON text that the reader has
    // to parse.
    expect(effects[1]).toMatchObject({ previousState: null, newState: '{"id":7}', filePath: null });
    // States that were left out read as null too, the same as those given as null.
    expect(effects[2]).toMatchObject({ id: oldest, previousState: null, newState: null, filePath: "/a" });
    expect(await database.getEffectStats()).toMatchObject({ total: 3, byType: { block_insert: 1 } });
  });

  // A limit of 0 means no limit, and without an order the oldest comes first. Two filters together
  // must both match.
  it.each([
    [{ limit: 0 }, [1, 2, 3]],
    [{ order: "DESC", limit: 2 }, [3, 2]],
    [{ effectType: "file_create" }, [1, 3]],
    [{ effectType: "file_create", targetId: "/c" }, [3]],
  ] as const)("are found by %j", async (filter, ids) => {
    const database = await openTempDatabase();
    await database.recordEffectsBatch([
      { effectType: "file_create", targetId: "/a" },
      { effectType: "file_move", targetId: "/b" },
      { effectType: "file_create", targetId: "/c" },
    ]);
    const found: ImportEffect[] = await database.queryEffects(filter);
    expect(found.map(({ id }) => id)).toEqual(ids);
  });
});

it("remembers when a stage ran, also when it is announced again", async () => {
  // The clock is faked so that the start and the end get the known times 10 and 25.
  vi.useFakeTimers({ now: 10 });
  const database = await openTempDatabase();
  for (const stage of ["diff", "parsing"]) await database.initStageStats(stage);
  await database.markStageRunning("diff");
  vi.setSystemTime(25);
  await database.markStageCompleted("diff");
  // Announcing a finished stage again must leave its row alone, or its times and status would be
  // lost.
  await database.initStageStats("diff");
  expect(await database.getStageStats("diff")).toMatchObject({
    startedAt: 10,
    completedAt: 25,
    status: "completed",
    rowsRead: 0,
  });
  expect(await database.getStageStats("parsing")).toMatchObject({ startedAt: null, status: "pending" });
  expect(await database.getStageStats("other")).toBeUndefined();
  vi.useRealTimers();
});

it("gives back what a plugin parked, as often as asked", async () => {
  const database = await openTempDatabase();
  const bare = { sourcePath: "/a", originalName: "a.png", referencedBy: "x", resourceType: "image" };
  // The size of 0 makes sure that zero isn't taken for a missing value.
  const full = { ...bare, mimeType: "image/png", sizeBytes: 0, sha256: "ff" };
  // Only index 0 is falsy, so the first reference is the full one and the other 500 are bare.
  const references = Array.from({ length: 501 }, (_, index) => (index ? bare : full));
  await database.insertResources(references.map((reference) => ({ importFileIndex: 0, reference })));
  const resources = database.iterateResources();
  expect(await collect(resources)).toEqual(references);
  // A generator that has run to its end gives nothing more, so reading again takes a new call,
  // which starts at the first row.
  expect(await collect(database.iterateResources())).toHaveLength(501);
  expect(await database.countResourcesByResourceType()).toEqual(new Map([["image", 501]]));

  const warning = { importFileIndex: 1, severity: "warning", noteTitle: "Note", message: "Odd" } as const;
  const error = { ...warning, severity: "error", code: "E1", details: { line: 0 } } as const;
  await database.insertValidationEntries([warning, error, warning]);
  // The ids come from the database. The third entry is missing here because the sample below stops
  // at two.
  const entries = [
    { id: 1, ...warning },
    { id: 2, ...error },
  ];
  expect(await database.getValidationEntriesSample("all", 2)).toEqual(entries);
  expect(await database.getValidationEntriesSample("error", 2)).toEqual([entries[1]]);

  const dataSource = { sourcePath: "/a", subdirName: "a" };
  await database.insertDataSources([{ importFileIndex: 0, dataSource }]);
  // The rows are paged by an id, which must not show in what the caller gets.
  expect(await collect(database.iterateDataSources())).toEqual([dataSource]);
  await database.insertSourceAnalysis({ notes: 3 });
  expect(await database.getAllSourceAnalyses()).toEqual([{ notes: 3 }]);
});

describe("the shape of the database", () => {
  it("follows every change and tells nothing but sizes", async () => {
    const database = await openTempDatabase();
    const measure = async () => (await database.getMemoryShapeSummary(1)).tables[0];
    await database.insertNewStateBlocksBatch([
      tempDbBlock("a"),
      tempDbBlock("b", { content: "x".repeat(99) }),
    ]);
    const before = await measure();
    // The second block has 99 characters of content, so it is the one that a limit of one row per
    // table lets through.
    expect(before).toMatchObject({ tableName: "new_state", rowCount: 2, largestRows: [{ rowId: 2 }] });

    // One character more adds exactly 1 to the figure, although é takes two bytes in UTF-8: the
    // size counts characters.
    await database.execute("UPDATE new_state SET content = content || 'é' WHERE source_uid = 'a'");
    expect((await measure())?.approximateBytes).toBe(before!.approximateBytes + 1);
    // A DELETE behind a WITH clause must be noticed as a write, or the summary would still show
    // the old figures. The same goes for the DELETE below, which returns rows as a query does.
    await database.execute(
      "WITH old AS (SELECT 2 AS id) DELETE FROM new_state WHERE id IN (SELECT id FROM old)",
    );
    expect(await measure()).toMatchObject({ rowCount: 1, largestRows: [{ rowId: 1 }] });
    await database.execute("DELETE FROM new_state RETURNING id");
    expect(await measure()).toMatchObject({ rowCount: 0, approximateBytes: 0, largestRows: [] });
  });

  it("leaves out a table that is missing", async () => {
    const database = await openTempDatabase();
    // Measures once while the table still exists, so that figures remembered from then would be
    // noticed after the drop.
    await database.getMemoryShapeSummary();
    await database.execute("DROP TABLE source_analyses");
    // A limit that is no usable number of rows must not keep the eleven tables that are left from
    // being measured.
    const { tableCount, warnings } = await database.getMemoryShapeSummary(-0.5);
    expect(tableCount).toBe(11);
    expect(warnings).toMatchObject([
      { tableName: "source_analyses", code: "tempdb.shape.table-unavailable" },
    ]);
  });
});

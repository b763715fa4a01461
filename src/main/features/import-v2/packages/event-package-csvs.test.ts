/*
 * Tests how the blocks of an import become the CSV files of its event package. Most cases fill a
 * temporary import database by hand with new blocks, their diff results and the state stored
 * before, stream the two files and read them back. The rest compare the line writer with the CSV
 * library, and check when `CsvWriter` reports errors and puts rows on the disk.
 */
import { existsSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { describe, expect, it } from "vitest";
import { tempFolder } from "../../../libs/testing/temp-folder.ts";
import { tempDbBlock } from "../framework/testing/open-temp-database.ts";
import type { DiffType } from "../framework/write-block-row.ts";
import { type CsvRecord, parseCsvSync, stringifyCsvSync } from "../shared/csv.ts";
import { toCsvLine } from "./csv-line.ts";
import { CsvWriter } from "./csv-writer.ts";
import { streamEventPackageCsvs } from "./event-package-csvs.ts";
import { CSV_CHUNK_SIZE } from "./load-block-chunk.ts";
import { resourceImport } from "./testing/resource-import.ts";
import { withChangesSincePackage } from "./with-changes-since-package.ts";

const MTIME_CHANGE = `[{"property":"mtime","oldValue":1,"newValue":2}]`;

async function openImport() {
  const folder = tempFolder();
  const { context, tempDb } = await resourceImport(join(folder, "mail"), 1);
  const paths = { full: join(folder, "blocks.csv"), diff: join(folder, "blocks_diff.csv") };
  // A block needs three rows: its new state, its diff result and its place in the hierarchy.
  // Without the last it appears in neither file.
  const addBlock = async (uid: string, type: DiffType, block: Parameters<typeof tempDbBlock>[1] = {}) => {
    await tempDb.insertNewStateBlock(tempDbBlock(uid, block));
    tempDb.run(
      "INSERT INTO diff_result VALUES (?, ?, ?)",
      uid,
      type,
      type === "modified" ? MTIME_CHANGE : "[]",
    );
    tempDb.run("INSERT INTO hierarchy (source_uid, level, new_state_id, sequence) VALUES (?, 1, 0, 0)", uid);
  };
  // Stands for a block as the vault has it. A deleted block is written from these values, and a
  // changed one takes its two ids from here.
  const addStored = (uid: string, id: number) =>
    tempDb.run(
      `INSERT INTO previous_state (source_uid, content, ctime, mtime, structure_type, is_entry, container, sequence,
         block_primary_key, block_root_id)
       VALUES (?, 'old text', 1, 2, 'set', 1, 'a', 4, ?, 70)`,
      uid,
      id,
    );
  const write = (skipDiff = false) =>
    streamEventPackageCsvs(paths.full, paths.diff, context, undefined, skipDiff);
  return { context, tempDb, paths, addBlock, addStored, write };
}

/**
 * Cuts off the schema line, which would otherwise be parsed as the header. Only that exact start
 * is matched, because a block's uid may begin with "#" too.
 */
function read(path: string): CsvRecord[] {
  return parseCsvSync(readFileSync(path, "utf8").replace(/^# kestrune\.blocks-diff.*\n/, ""));
}

describe("the blocks of an event package", () => {
  it("are all in one file; the other has those that changed, and the deleted ones as they were", async () => {
    const { tempDb, paths, addBlock, addStored, write } = await openImport();
    // A leading space, quotes, a comma and both kinds of line break must all come back unchanged.
    const text = ' "a",\r\nb\n';
    await addBlock("#1", "added", { content: text, is_boundary: true, metadata: { a: "ü" } });
    await addBlock("2", "modified", { container: "#1", sequence: 5 });
    await addBlock("3", "unchanged");
    for (const uid of ["2", "3", "gone"]) addStored(uid, 7);
    tempDb.run("INSERT INTO diff_result VALUES ('gone', 'deleted', '[]')");
    // Has a state and a diff result but no hierarchy row, so it must be missing from the files and
    // from the counts.
    await tempDb.insertNewStateBlock(tempDbBlock("without a place"));
    tempDb.run("INSERT INTO diff_result VALUES ('without a place', 'added', '[]')");

    // The total covers the blocks that exist now: 1 added + 1 modified + 1 unchanged = 3. The
    // deleted one is counted only as deleted.
    const diffStats = { totalBlocks: 3, added: 1, modified: 1, deleted: 1, unchanged: 1 };
    expect(await write()).toEqual({ blockCount: 3, diffStats });
    const added = {
      sourceUid: "#1",
      content: text,
      ctime: "1",
      mtime: "2",
      container: "",
      sequence: "0",
      structureType: "sequence",
      additionalDates: "{}",
      metadata: '{"version":1,"a":"ü"}',
      diff_type: "added",
      changes: "[]",
      is_boundary: "1",
      is_entry: "0",
    };
    const full = read(paths.full);
    expect(full.map(({ sourceUid }) => sourceUid)).toEqual(["#1", "2", "3"]);
    expect(full[0]).toEqual(added);
    expect(readFileSync(paths.diff, "utf8")).toMatch(
      /^# kestrune\.blocks-diff[^\n]*\nsourceUid,content,ctime,/,
    );
    expect(read(paths.diff)).toEqual([
      { ...added, block_primary_key: "", block_root_id: "" },
      expect.objectContaining({
        sourceUid: "2",
        container: "#1",
        changes: MTIME_CHANGE,
        block_primary_key: "7",
        block_root_id: "70",
      }),
      {
        sourceUid: "gone",
        content: "old text",
        ctime: "1",
        mtime: "2",
        container: "a",
        sequence: "4",
        structureType: "set",
        additionalDates: "{}",
        metadata: "{}",
        diff_type: "deleted",
        changes: "[]",
        block_primary_key: "7",
        block_root_id: "70",
        is_boundary: "0",
        is_entry: "1",
      },
    ]);
    // Each file is recorded as an effect with its own count. The 3 changed blocks are the added,
    // the modified and the deleted one, not the 3 of the full file.
    const effects = await tempDb.queryEffects({ effectType: "file_create" });
    expect(effects.map(({ filePath, newState }) => [filePath, JSON.parse(newState!)])).toEqual([
      [paths.full, { path: paths.full, type: "blocks_csv", blockCount: 3 }],
      [paths.diff, { path: paths.diff, type: "diff_csv", changedBlockCount: 3 }],
    ]);
  });

  it("may fill pages exactly, and need no file of changes", async () => {
    const { tempDb, paths, addBlock, write } = await openImport();
    // With exactly one full page, the end can't be told from a short page, so no row may be lost
    // or repeated there.
    for (let i = 0; i < CSV_CHUNK_SIZE; i += 1) await addBlock(`${i}`, "added");
    expect((await write(true)).blockCount).toBe(CSV_CHUNK_SIZE);
    expect(read(paths.full)).toHaveLength(CSV_CHUNK_SIZE);
    expect(existsSync(paths.diff)).toBe(false);
    // The skipped file of changes must leave no effect behind either.
    expect((await tempDb.getEffectStats()).total).toBe(1);
  });

  it("can be compared with those of an older package, in place of the vault's", async () => {
    const { context, tempDb, paths, addBlock, addStored, write } = await openImport();
    // The leading space must survive the way through the older CSV, or this block would count as
    // modified.
    await addBlock("same", "added", { content: " indented" });
    await addBlock("changed", "added", { content: "before", is_entry: true, container: "same" });
    await addBlock("deleted since", "added");
    await write();
    const older = `${paths.full}.old`;
    await context.fsApi.copyFile(paths.full, older);

    // An import that died had written all of this into the vault, so that the next one finds nothing to do.
    tempDb.run("UPDATE new_state SET content = 'after' WHERE source_uid = 'changed'");
    tempDb.run("DELETE FROM new_state WHERE source_uid = 'deleted since'");
    await addBlock("new", "unchanged");
    // All four results now say "unchanged", so the changes expected below can come only from the
    // comparison with the older package.
    tempDb.run("UPDATE diff_result SET diff_type = 'unchanged'");
    for (const uid of ["same", "changed", "new"]) addStored(uid, 7);
    // The write runs inside the callback, because the changed diff results hold only for that
    // time.
    const { diffStats } = await withChangesSincePackage(older, context, () => write());

    // "same" is unchanged, "changed" modified and "new" added, which makes 3. "new" counts as
    // added although the vault has it, because the older package does not.
    expect(diffStats).toEqual({ totalBlocks: 3, added: 1, modified: 1, deleted: 1, unchanged: 1 });
    const changes = read(paths.diff).map((row) => [row.sourceUid, row.diff_type, row.block_primary_key]);
    expect(changes).toEqual([
      ["changed", "modified", "7"],
      ["new", "added", ""],
      ["deleted since", "deleted", ""],
    ]);
    expect(JSON.parse(read(paths.diff)[0]!.changes!)).toEqual([
      { property: "content", oldValue: "before", newValue: "after" },
    ]);
    // Afterwards the import's own results are back: four unchanged, with the row of "deleted
    // since" among them.
    expect(await tempDb.getDiffStats()).toMatchObject({ unchanged: 4, added: 0 });
  });
});

it("writes each line as the CSV library would", () => {
  // Values that test the quoting rules: empty, padded, with separators, quotes, line breaks, a
  // byte order mark or a comment sign, and also numbers and null.
  const values = [
    "",
    " a ",
    "a,b",
    'say "hi"',
    '"',
    "1\n2",
    "1\r2",
    "\r\n",
    "\uFEFF",
    "#",
    "ü\t|;'",
    0,
    -1.5,
    null,
  ];
  const columns = values.map((_, index) => `${index}`);
  const record = Object.fromEntries(values.map((value, index) => [index, value]));
  // All values go into one record, so the comparison covers the separators and the line's end as
  // well as the quoting.
  expect(toCsvLine(values)).toBe(stringifyCsvSync([record], columns, { header: false }));
});

it("tells a failure of the disk, and keeps rows in memory only when asked", async () => {
  const { context, paths } = await openImport();
  const block = {
    source_uid: "a",
    content: "",
    ctime: 1,
    mtime: 1,
    structure_type: "set",
    container: null,
    sequence: 0,
  };
  // The parent folders don't exist, so the file can't be opened.
  const lost = new CsvWriter({
    fsApi: context.fsApi,
    outputPath: `${paths.full}/no/folder`,
    streaming: true,
  });
  await expect(lost.writeBlocks([block])).rejects.toThrow(
    "CsvWriter not initialized. Call initialize() first.",
  );
  await lost.initialize();
  // `initialize` succeeds even here, and the error comes out on closing. Whoever streams rows must
  // await `close` before relying on the file.
  await expect(lost.close()).rejects.toThrow(/ENOENT|ENOTDIR/);

  const buffered = new CsvWriter({ fsApi: context.fsApi, outputPath: paths.full });
  await buffered.initialize();
  await buffered.writeBlocks([block]);
  // Without `streaming`, rows wait in memory and the file appears only on `close`.
  expect(existsSync(paths.full)).toBe(false);
  await buffered.close();
  expect(read(paths.full)).toMatchObject([{ sourceUid: "a" }]);
  expect(buffered.getRowCount()).toBe(1);
});

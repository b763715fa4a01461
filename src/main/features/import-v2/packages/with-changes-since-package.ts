/*
 * Lets work that reads `previous_state` and `diff_result` see a comparison with an older package
 * instead. Temporary tables of the same names hide the import's own, are filled from the package's
 * CSV file and the diff, and are dropped afterwards. Because the hiding depends on the names, the
 * diff code needs no change, but statements that run during the work and name these tables without
 * a schema reach the temporary ones.
 */
import { pipeline } from "node:stream/promises";
import { Pages } from "../../../libs/pages.ts";
import type { PipelineContext } from "../framework/pipeline-context.ts";
import { GuidDiffStrategy } from "../pipeline/guid-diff-strategy.ts";
import { adoptNewNames } from "../pipeline/pairing/pair-renamed-blocks.ts";
import { markAgain } from "../pipeline/repairs/mark-repairs.ts";
import { type CsvRecord, createCsvParser } from "../shared/csv.ts";

/**
 * The values are bound by position, so `toPreviousState` has to return them in exactly this order
 * of columns.
 */
const INSERT_PREVIOUS = `
  INSERT INTO previous_state (source_uid, content, ctime, mtime, structure_type, container, sequence, metadata,
    additional_dates, is_boundary, is_entry)
  VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`;

/**
 * Does some work while the import's `previous_state` and `diff_result` tell what changed since an older package, in
 * place of what the import found in the vault.
 */
export async function withChangesSincePackage<Result>(
  blocksCsvPath: string | undefined,
  context: PipelineContext,
  work: () => Promise<Result>,
): Promise<Result> {
  const { tempDb } = context;
  const names = ["previous_state", "diff_result"];
  // SQLite finds a table of its temporary schema before one of the same name in the file.
  for (const name of names) {
    // Asking `main` gets the definition of the import's own table. Both tables must exist by now,
    // as the result is used unchecked.
    const { sql } = tempDb.get<{ sql: string }>("SELECT sql FROM main.sqlite_schema WHERE name = ?", name)!;
    // The copy has the same columns and constraints but starts empty, and indexes created
    // separately are not taken along.
    tempDb.run(sql.replace("CREATE TABLE", "CREATE TEMP TABLE"));
  }
  try {
    // Without a CSV file the older state stays empty, and the diff compares with nothing.
    if (blocksCsvPath) {
      await loadBlocksCsv(blocksCsvPath, context);
      adoptNewNames(context);
    }
    await new GuidDiffStrategy().calculateDiff(context);
    markAgain(context);
    // The `await` matters: without it the tables would be dropped while the work is still running.
    return await work();
  } finally {
    // The `temp.` prefix makes sure that the import's own tables are not the ones dropped.
    for (const name of names) tempDb.run(`DROP TABLE temp.${name}`);
  }
}

async function loadBlocksCsv(path: string, { fsApi, tempDb }: PipelineContext): Promise<void> {
  // One transaction for each page spares a commit for each row.
  const insert = (records: readonly CsvRecord[]) =>
    tempDb.transactionSync(() => {
      for (const record of records) tempDb.run(INSERT_PREVIOUS, ...toPreviousState(record));
    });
  await pipeline(
    fsApi.createReadStream(path),
    createCsvParser(),
    async (records: AsyncIterable<CsvRecord>) => {
      const pages = new Pages<CsvRecord>();
      for await (const record of records) {
        const page = pages.add(record);
        if (page) insert(page);
      }
      // The last records rarely fill a page, so the rest has to be inserted after the loop.
      insert(pages.end());
    },
  );
}

function toPreviousState(record: CsvRecord): readonly unknown[] {
  // A record without `is_boundary` or `is_entry` falls back to this: an empty container gives 1
  // for both, a filled one gives 0. A value that is present wins, even "0".
  const isRoot = record.container ? "0" : "1";
  return [
    record.sourceUid,
    record.content,
    Number(record.ctime),
    Number(record.mtime),
    record.structureType,
    record.container || null,
    Number(record.sequence),
    record.metadata,
    record.additionalDates,
    Number(record.is_boundary ?? isRoot),
    Number(record.is_entry ?? isRoot),
  ];
}

/*
 * Chooses the state from which undoing starts and writes it into the temporary database. A whole
 * snapshot on disk is preferred, first that of the tip and then that of an older event down to the
 * target; the vault's block table is read page by page only when there is none. The sequence
 * number that is returned must belong to the rows that were loaded, because the caller undoes
 * events from there back to the target.
 */
import { join } from "node:path";
import { OTelLoggerFactory } from "../../../../core/logging/otel-logger-factory.ts";
import { regionScopeWhere } from "../../blocks/region-scope-where.ts";
import type { StructureType } from "../../framework/structure-type.ts";
import type { TempDatabase } from "../../framework/temp-database.ts";
import type { TempDbBlock } from "../../framework/temp-db-block.ts";
import { eventPackageDir } from "../event-folders.ts";
import { BLOCKS_CSV_FILENAME } from "../event-package.ts";
import { hasWholeSnapshot } from "../examine-snapshot.ts";
import { listWholePackages } from "../newest-package.ts";
import { readOwedPackage } from "../owed-package.ts";
import { completeFlags } from "./complete-flags.ts";
import { loadBlocksCsv } from "./load-blocks-csv.ts";
import type { ReconstructionOptions } from "./reconstruct-block-state.ts";
import { BlockStateReconstructionError } from "./reconstruction-errors.ts";

const SEED_FAILURES = { parsing: "Seed CSV parse error in", reading: "Seed CSV read error for" };

const log = OTelLoggerFactory.getLogger("kestrune.datastore.reconstruction");

/**
 * Flags come as 0, 1 or null and the structure type as plain text, so a row has to pass through
 * `toTempDbBlock` before it can be inserted.
 */
interface VaultBlock extends Omit<TempDbBlock, "is_boundary" | "is_entry" | "structure_type"> {
  readonly is_boundary: number | null;
  readonly is_entry: number | null;
  readonly structure_type: string;
}

/**
 * The container is stored as a row id and leaves here as the `source_uid` of that row; the left
 * join keeps blocks that have none. `INDEXED BY` makes SQLite refuse the statement rather than run
 * it without that index. The placeholders of the region clause follow the two fixed ones, so its
 * parameters go last.
 */
const selectPage = (regionClause: string) => `
  SELECT b._id AS id, b.source_uid, coalesce(b.content, '') AS content, coalesce(b.ctime, 0) AS ctime,
    coalesce(b.mtime, 0) AS mtime, coalesce(nullif(b.structure_type, ''), 'sequence') AS structure_type,
    b.is_boundary, b.is_entry, parent.source_uid AS container, coalesce(b.sequence, 0) AS sequence,
    coalesce(b.annotations_text, '') AS annotations_text, coalesce(b.annotations_blocks, '[]') AS annotations_blocks,
    coalesce(b.annotations_marks, '[]') AS annotations_marks, coalesce(b.metadata, '{}') AS metadata,
    (SELECT json_group_object(name.type, date.date_value)
     FROM block_dates AS date JOIN block_date_types AS name ON name._id = date.type
     WHERE date.block = b._id) AS additional_dates
  FROM block AS b INDEXED BY idx_block_datastore LEFT JOIN block AS parent ON parent._id = b.container
  WHERE b.datastore = ? AND b._id > ? ${regionClause} ORDER BY b._id`;

/**
 * Fills `new_state` with the newest state of a datastore that is known, and tells after which event it was so. That is the
 * snapshot of the newest event or, where that is gone or damaged, the newest one that is whole; only states that no snapshot leads
 * back to are taken from the vault.
 */
export async function seedNewestState(
  tempDb: TempDatabase,
  tip: number,
  options: ReconstructionOptions,
): Promise<number> {
  const { datastoreDir, datastoreId, regionScope, signal, vaultDb } = options;
  const tipSequence = await findNewestSnapshot(tip, options);
  if (tipSequence !== undefined) {
    log.info("Seeding via Path A (tip blocks.csv snapshot)", { tipSequence });
    await loadBlocksCsv(tempDb, snapshotPath(datastoreDir, tipSequence), {
      failures: SEED_FAILURES,
      signal,
      complete: (records) => completeFlags(records, vaultDb, datastoreId),
    });
    // This can be lower than the tip. With tip 9, target 4 and a whole snapshot only at 7, the
    // caller goes back from 7 and never needs the changes of 8 and 9.
    return tipSequence;
  }
  const details = { tipSequence: tip, datastoreId, regionScoped: regionScope !== undefined };
  log.info("Seeding via Path B (vault block table keyset stream)", details);
  // Checked before the first block is read, so a refusal leaves `new_state` as it was.
  if (readOwedPackage(vaultDb, datastoreId)) {
    throw new BlockStateReconstructionError(
      "The last import of this source was interrupted, and what it held before is not known any more. Update it first.",
    );
  }
  await seedFromVault(tempDb, options);
  // The vault's rows count as the state after the tip, so all that came after the target is still
  // to be undone.
  return tip;
}

async function findNewestSnapshot(
  tip: number,
  { datastoreDir, targetSequence }: ReconstructionOptions,
): Promise<number | undefined> {
  if (await hasWholeSnapshot(datastoreDir, tip)) return tip;
  for await (const sequence of listWholePackages(datastoreDir)) {
    // Undoing only goes back, so a snapshot from before the target is of no use, while the
    // target's own leaves nothing to undo. Stopping here relies on the newest package being listed
    // first: with target 5, after 8, 6 and 5 the search ends at 4.
    if (sequence < targetSequence) return undefined;
    // The tip has already failed the same check above.
    if (sequence !== tip && (await hasWholeSnapshot(datastoreDir, sequence))) return sequence;
  }
  return undefined;
}

const snapshotPath = (datastoreDir: string, eventSequence: number) =>
  join(eventPackageDir(datastoreDir, eventSequence), BLOCKS_CSV_FILENAME);

async function seedFromVault(
  tempDb: TempDatabase,
  { datastoreId, regionScope, signal, vaultDb }: ReconstructionOptions,
): Promise<void> {
  const { clause, params } = regionScopeWhere(regionScope);
  const sql = selectPage(clause);
  for (let lastId = 0; ; ) {
    signal?.throwIfAborted();
    const page = vaultDb.page<VaultBlock>(sql, datastoreId, lastId, ...params);
    const last = page.at(-1);
    if (!last) return;
    // The page is ordered by id, so its last row has the highest one, and the next page starts
    // right after it. An empty page ends the loop.
    lastId = last.id;
    await tempDb.insertNewStateBlocksBatch(page.map(toTempDbBlock));
  }
}

/**
 * Only 1 counts as true, so a flag that is null in the vault becomes false, just like 0.
 */
function toTempDbBlock(row: VaultBlock): TempDbBlock {
  return {
    ...row,
    structure_type: row.structure_type as StructureType,
    is_boundary: row.is_boundary === 1,
    is_entry: row.is_entry === 1,
  };
}

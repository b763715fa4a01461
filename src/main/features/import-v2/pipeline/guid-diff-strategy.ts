/*
 * Decides for each block of an import whether it is added, modified, unchanged or deleted, and
 * writes the answer with its property changes to `diff_result`. The work is done in SQL inside the
 * temporary database: `previous_state` is filled from the vault, `new_state` holds the incoming
 * blocks, and both are joined on `source_uid`. Steps that settle names, dates, positions and
 * containers run between loading and comparing, because the comparison sees only what the tables
 * hold by then. Afterwards metadata changes are judged once more in JavaScript, and only then are
 * the statistics counted.
 */
import { isDeepStrictEqual } from "node:util";
import type { WorkerDbClient } from "../../../database/worker/worker-db-client.ts";
import { preserveReservedMetadataKey } from "../blocks/block-metadata.ts";
import { regionScopeWhere } from "../blocks/region-scope-where.ts";
import type { PipelineContext } from "../framework/pipeline-context.ts";
import type { RegionScope } from "../framework/region-scope.ts";
import type { DiffMetadata, DiffStats, DiffStrategy } from "./diff-strategy.ts";
import { takeFromSource } from "./gate/take-from-source.ts";
import { keepKnownDates } from "./keep-known-dates.ts";
import { keepKnownPositions } from "./keep-known-positions.ts";
import { adoptFormerNames } from "./pairing/adopt-former-names.ts";
import { nameSingleDates } from "./pairing/name-single-dates.ts";
import { pairRenamedBlocks } from "./pairing/pair-renamed-blocks.ts";
import { readVaultBlocks } from "./read-vault-blocks.ts";

/**
 * Bounds the debug log: however many blocks are modified, only the first five by `source_uid` are
 * described.
 */
const MAX_DIAGNOSTICS = 5;

// Changes are listed in this order. The metadata must stay last: see `dropEquivalentMetadata`.
const COMPARED_PROPERTIES = [
  "content",
  "mtime",
  "structure_type",
  "container",
  "sequence",
  "is_boundary",
  "is_entry",
  "metadata",
] as const;
/**
 * `IS NOT` treats null as a value of its own. With `<>` a block that moved from the root (null)
 * into a container would yield null and pass as unchanged.
 */
const isChanged = (name: string) => `new.${name} IS NOT old.${name}`;
/**
 * Every piece starts with a comma, so that any selection of pieces can be strung together;
 * `INSERT_DIFF` cuts off the first one. The name goes into the SQL text itself, so it must be a
 * fixed column name.
 */
const tellChange = (name: string) =>
  `',' || json_object('property', '${name}', 'oldValue', old.${name}, 'newValue', new.${name})`;
// A block that has another name in its source now keeps its row in the vault, which takes the new name.
const IS_RENAMED = "old.previous_uid IS NOT NULL";
/**
 * Gives one or two changes. `folder_change` has to be a complete JSON object already; when it is
 * null the concatenation is null too, and `coalesce` turns that into nothing instead of losing the
 * whole list.
 */
const RENAMING = `iif(${IS_RENAMED},
  ',' || json_object('property', 'source_uid', 'oldValue', old.previous_uid, 'newValue', new.source_uid)
  || coalesce(',' || old.folder_change, ''), '')`;

// The vault keeps only numbers, and in an order of its own.
const datesOf = (row: string) => `(
  SELECT json_group_object(key, value) FROM (
    SELECT key, value FROM json_each(iif(json_valid(${row}.additional_dates), ${row}.additional_dates, '{}'))
    WHERE type IN ('integer', 'real') ORDER BY key
  ))`;
/**
 * `AND` binds tighter than `OR`, so the additional dates count only if they differ both as text
 * and after sorting. For example, {"b":1,"a":2} and {"a":2,"b":1} differ as text but not as dates.
 * Null or invalid text counts as no dates, and a null `ctime` on either side is no difference by
 * itself.
 */
const HAS_OTHER_DATES = `(new.ctime <> old.ctime
  OR ${isChanged("additional_dates")} AND ${datesOf("new")} <> ${datesOf("old")})`;
// Told together, even if only one of them is new.
const CHANGED_DATES = `iif(${HAS_OTHER_DATES}, ${tellChange("ctime")} || ${tellChange("additional_dates")}, '')`;

/**
 * Must use the same conditions as `CHANGES`, so that a block is modified exactly when its list of
 * changes has something in it.
 */
const IS_MODIFIED = [IS_RENAMED, ...COMPARED_PROPERTIES.map(isChanged), HAS_OTHER_DATES].join(" OR ");
/**
 * With a new content and a new mtime this yields ",{content},{mtime}", which becomes
 * "[{content},{mtime}]" once the first comma is cut and the brackets are added. With no change it
 * stays empty and gives "[]".
 */
const CHANGES = [
  RENAMING,
  CHANGED_DATES,
  ...COMPARED_PROPERTIES.map((name) => `iif(${isChanged(name)}, ${tellChange(name)}, '')`),
].join(" || ");

// Reading in the order of the rows and sorting the result is several times faster than reading or writing at random.
const INSERT_DIFF = `
  INSERT INTO diff_result (source_uid, diff_type, changes)
  SELECT new.source_uid,
    CASE WHEN old.id IS NULL THEN 'added' WHEN ${IS_MODIFIED} THEN 'modified' ELSE 'unchanged' END,
    iif(old.id IS NULL, '[]', '[' || substr(${CHANGES}, 2) || ']')
  FROM new_state AS new NOT INDEXED LEFT JOIN previous_state AS old ON old.source_uid = new.source_uid
  ORDER BY new.source_uid`;

/**
 * Whatever stands in `previous_state` without a partner is reported as deleted, so that table may
 * hold only blocks that the import covers. This is why a region scope has to narrow the loading
 * already.
 */
const INSERT_DELETED = `
  INSERT INTO diff_result (source_uid, diff_type)
  SELECT source_uid, 'deleted' FROM previous_state AS old
  WHERE NOT EXISTS (SELECT 1 FROM new_state AS new WHERE new.source_uid = old.source_uid)
  ORDER BY source_uid`;

/** Compares blocks by the identifier that they have in their source. */
export class GuidDiffStrategy implements DiffStrategy {
  readonly name = "guid";
  readonly #isOfSource: boolean;

  /** What a datastore held earlier knows all of its dates. A source may have lost some. */
  constructor({ isOfSource = true } = {}) {
    this.#isOfSource = isOfSource;
  }

  /**
   * Without a datastore id there is nothing to compare, and the vault isn't read at all. Otherwise
   * the previous state must be loaded first, since the steps after it work on both sets of blocks.
   */
  async execute(
    context: PipelineContext,
    datastoreId: number | undefined,
    dbClient: WorkerDbClient,
    regionScope?: RegionScope,
  ): Promise<DiffMetadata> {
    const { logger } = context;
    const isUpdate = datastoreId !== undefined;
    logger.info("Starting GUID diff calculation", { isUpdate, regionScoped: regionScope !== undefined });
    if (!isUpdate) return this.handleNewDatastore(context);

    context.emitProgress(10, "Loading previous state");
    await this.loadPreviousState(datastoreId, context, dbClient, regionScope);
    // The two branches exclude each other. For an earlier datastore, `pairRenamedBlocks` is only
    // tried when `adoptFormerNames` returns false.
    if (this.#isOfSource) {
      nameSingleDates(context);
      await takeFromSource(context, dbClient.db);
      keepKnownDates(context);
      keepKnownPositions(context);
    } else if (!adoptFormerNames(context.tempDb)) {
      pairRenamedBlocks(context);
    }
    context.emitProgress(30, "Normalizing orphan containers");
    this.normalizeOrphanContainers(context);
    context.emitProgress(50, "Calculating differences");
    const stats = await this.calculateDiff(context);

    logger.info("GUID diff calculation complete", { ...stats });
    context.emitProgress(100, `Diff: +${stats.added} ~${stats.modified} -${stats.deleted}`);
    return { stats, isNewDatastore: false };
  }

  /**
   * Needs no join, since every block is new. The number of inserted rows serves as the count of
   * added blocks.
   */
  handleNewDatastore(context: PipelineContext): DiffMetadata {
    context.emitProgress(50, "Processing new datastore");
    const { changes: added } = context.tempDb.run(`
      INSERT INTO diff_result (source_uid, diff_type)
      SELECT source_uid, 'added' FROM new_state ORDER BY source_uid`);
    context.emitProgress(100, `All ${added} blocks marked as added`);
    return { stats: { added, modified: 0, deleted: 0, unchanged: 0 }, isNewDatastore: true };
  }

  /** Of blocks that share a `source_uid` only the first is taken; the next update sees the others. */
  async loadPreviousState(
    datastoreId: number,
    context: PipelineContext,
    dbClient: WorkerDbClient,
    regionScope?: RegionScope,
  ): Promise<void> {
    // The parameters of the clause follow the datastore and the two bounds of the `_id` range, so
    // the clause must stay behind those three placeholders. A block whose `_id` equals the upper
    // bound belongs to the range, one at the lower bound does not.
    const { clause, params } = regionScopeWhere(regionScope);
    // The vault links a block to the row id of its parent, while new blocks name the parent's
    // `source_uid`; the join translates one into the other. It is a left join so that roots, which
    // have no parent, aren't lost. Missing flags and metadata are read as 0 and {} to be
    // comparable.
    await readVaultBlocks(
      context,
      dbClient,
      datastoreId,
      `INSERT INTO previous_state (source_uid, block_primary_key, block_root_id, content, ctime, mtime,
         structure_type, is_boundary, is_entry, container, sequence, metadata, additional_dates)
       SELECT b.source_uid, b._id, b.root_id, b.content, b.ctime, b.mtime, b.structure_type,
         COALESCE(b.is_boundary, 0), COALESCE(b.is_entry, 0), parent.source_uid, b.sequence,
         COALESCE(b.metadata, '{}'), (
           SELECT json_group_object(name.type, date.date_value)
           FROM vault.block_dates AS date JOIN vault.block_date_types AS name ON name._id = date.type
           WHERE date.block = b._id
         )
       FROM vault.block AS b INDEXED BY idx_block_datastore
       LEFT JOIN vault.block AS parent ON parent._id = b.container
       WHERE b.datastore = ? AND b._id > ? AND b._id <= ? ${clause}
       ORDER BY b._id`,
      params,
    );
  }

  /** A block without its parent becomes a root, so it must not differ from the root that the vault has. */
  normalizeOrphanContainers({ tempDb, logger }: PipelineContext): void {
    // One pass is enough: it clears references but removes no block, so it can't create further
    // orphans.
    const { changes: count } = tempDb.run(`
      UPDATE new_state SET container = NULL
      WHERE container IS NOT NULL
        AND NOT EXISTS (SELECT 1 FROM new_state AS parent WHERE parent.source_uid = new_state.container)`);
    if (count > 0) logger.info("Normalized orphan container references", { count });
  }

  /**
   * The order matters. Dropping metadata changes can turn a modified block into an unchanged one,
   * so both the diagnostics and the counts have to come after it.
   */
  async calculateDiff(context: PipelineContext): Promise<DiffStats> {
    const { tempDb, cancellationToken } = context;
    cancellationToken.throwIfCancelled();
    tempDb.run(INSERT_DIFF);
    tempDb.run(INSERT_DELETED);
    this.#dropEquivalentMetadata(context);
    this.#logDiagnostics(context);
    return tempDb.getDiffStats();
  }

  /**
   * SQL has compared the metadata as text only, which also reports a mere change of order. The
   * path `$[#-1]` reaches the last change of a list, and that is where metadata stands if it
   * changed at all.
   */
  #dropEquivalentMetadata({ tempDb, cancellationToken }: PipelineContext): void {
    let lastId = 0;
    while (true) {
      cancellationToken.throwIfCancelled();
      const page = tempDb.page<{ id: number; old_metadata: string; new_metadata: string }>(
        `SELECT rowid AS id, changes ->> '$[#-1].oldValue' AS old_metadata,
           changes ->> '$[#-1].newValue' AS new_metadata
         FROM diff_result NOT INDEXED
         WHERE rowid > ? AND diff_type = 'modified' AND changes ->> '$[#-1].property' = 'metadata'
         ORDER BY rowid`,
        lastId,
      );
      const last = page.at(-1);
      if (!last) return;
      // Rows whose metadata really differs still match the query after their page is done. Without
      // moving this bound the loop would read them again and never end.
      lastId = last.id;
      // One transaction for a page spares SQLite a commit for each updated row.
      tempDb.transactionSync(() => {
        for (const { id, old_metadata, new_metadata } of page) {
          // What the application added to a block's metadata outlives the update.
          const written = preserveReservedMetadataKey(old_metadata, new_metadata);
          // The merged text serves this comparison only. If a difference remains, the recorded
          // `newValue` stays as it was.
          if (isMetadataEquivalent(old_metadata, written)) this.#dropLastChange(tempDb, id);
        }
      });
    }
  }

  /**
   * SQLite evaluates both expressions on the row as it was before the update. A list of one change
   * therefore has length 1 here and makes the block unchanged with "[]", while a list of two keeps
   * the other change and stays modified.
   */
  #dropLastChange(tempDb: PipelineContext["tempDb"], id: number): void {
    tempDb.run(
      `UPDATE diff_result SET changes = json_remove(changes, '$[#-1]'),
         diff_type = iif(json_array_length(changes) = 1, 'unchanged', 'modified')
       WHERE rowid = ?`,
      id,
    );
  }

  /**
   * Logs the names of the changed properties, not their values.
   */
  #logDiagnostics({ tempDb, logger }: PipelineContext): void {
    const rows = tempDb.all<{ source_uid: string; properties: string }>(
      `SELECT source_uid, (SELECT json_group_array(value ->> 'property') FROM json_each(changes)) AS properties
       FROM diff_result WHERE diff_type = 'modified' ORDER BY source_uid LIMIT ?`,
      MAX_DIAGNOSTICS,
    );
    for (const { source_uid, properties } of rows) {
      const changedProperties: unknown = JSON.parse(properties);
      logger.debug("Diff modification diagnostic", { source_uid, changedProperties });
    }
  }
}

/** Whether two metadata texts say the same but for the order of their members. */
export function isMetadataEquivalent(old_metadata: string, new_metadata: string): boolean {
  // Spares parsing, and lets equal texts pass even if they are not valid JSON.
  if (old_metadata === new_metadata) return true;
  try {
    // Members may come in any order, but the order of array items counts: [1,2] and [2,1] differ.
    return isDeepStrictEqual(JSON.parse(old_metadata), JSON.parse(new_metadata));
  } catch {
    // Text that can't be parsed counts as different, so the change is kept.
    return false;
  }
}

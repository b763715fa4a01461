/*
 * Fills the `hierarchy` table from `new_state`: roots first, then one level after the other, and
 * at last the blocks that no root leads to. The inserts skip a `source_uid` that already has a
 * row, which drops duplicates and keeps circles from running on. Ids grow with each insert, and
 * the search for the next level depends on that. Comparing the row counts shows whether orphans or
 * duplicates have to be looked for at all. When blocks are only parsed anew, a flat table is
 * written instead.
 */
import type { PipelineContext } from "../framework/pipeline-context.ts";
import type { ContextPipelineStage } from "./context-pipeline-stage.ts";

export interface HierarchyMetadata {
  /**
   * 0 when there were no blocks; always 1 in reparse mode.
   */
  readonly maxLevel: number;
  /** Blocks that lost their parent count as roots. */
  readonly rootCount: number;
}

// The parent's path with the parent itself at its end.
const CHILD_PATH = `
  iif(parent.idPath = '[]', '[', substr(parent.idPath, 1, length(parent.idPath) - 1) || ',')
    || json_quote(parent.source_uid) || ']'`;

/** Finds the place of each block in its tree, level by level. Of blocks that share a `source_uid` the first stays. */
export class HierarchyStage implements ContextPipelineStage {
  readonly name = "hierarchy";
  readonly requiresTables = ["new_state"];
  readonly providesTable = "hierarchy";
  readonly requiresMetadata = ["diff"];
  readonly providesMetadata = "hierarchy";

  async execute(context: PipelineContext): Promise<void> {
    if (context.refs.isReparseMode) {
      this.executeReparseMode(context);
      return;
    }
    const { logger } = context;
    logger.info("Starting hierarchy resolution");
    context.emitProgress(0, "Building block hierarchy from TempDB pages");
    context.emitProgress(20, "Storing root hierarchy rows");
    // Must come first, since all deeper levels grow from these rows.
    const rootCount = this.insertRootHierarchyRows(context);
    context.emitProgress(50, "Calculating hierarchy levels and ancestry paths");
    const deepestLevel = this.#insertLevelsBelowRoots(context);
    context.emitProgress(80, "Resolving orphan hierarchy rows");
    const isComplete = this.#holdsAllBlocks(context);
    const orphanCount = isComplete ? 0 : this.insertOrphanHierarchyRows(context);
    // If all blocks are orphans, no level was found below or at a root and the depth is 0, though
    // the orphans now stand at level 1.
    const maxLevel = orphanCount > 0 ? Math.max(deepestLevel, 1) : deepestLevel;
    // Only valid after the orphans were inserted. Before that they would lack a row just like the
    // duplicates and be reported as such.
    const droppedUids = isComplete ? [] : this.#findDroppedUids(context);
    this.warnOnDuplicateSourceUids(context, droppedUids);

    const duplicateSourceUids = droppedUids.length;
    logger.info("Hierarchy resolution complete", { maxLevel, rootCount, orphanCount, duplicateSourceUids });
    context.emitProgress(100, `Max depth: ${maxLevel}, Roots: ${rootCount}`);
    this.#provide(context, { maxLevel, rootCount: rootCount + orphanCount });
  }

  insertRootHierarchyRows({ tempDb, cancellationToken }: PipelineContext): number {
    cancellationToken.throwIfCancelled();
    // The order by id lets the first of several roots with one name win. `changes` counts inserted
    // rows only, so the ignored ones aren't in the number of roots.
    return tempDb.run(`
      INSERT OR IGNORE INTO hierarchy (source_uid, level, new_state_id, sequence)
      SELECT source_uid, 1, id, sequence FROM new_state WHERE container IS NULL ORDER BY id`).changes;
  }

  /** Returns the deepest level. The rows of a level follow each other, so the last row before it tells its parents. */
  #insertLevelsBelowRoots(context: PipelineContext): number {
    // With roots at ids 1 and 2, one child at 3 and two grandchildren at 4 and 5, the rounds look
    // for children of the rows after 0, after 2 and after 3. The third round adds nothing, so both
    // bounds become 5 and the result is 3. An empty table gives 0.
    let level = 0;
    let beforeParents = 0;
    let lastParent = lastHierarchyId(context);
    while (lastParent > beforeParents) {
      level += 1;
      this.#insertNextLevel(context, level + 1, beforeParents);
      // Has to take the old end before the new one is read, or the level just inserted would be
      // skipped as parents.
      beforeParents = lastParent;
      lastParent = lastHierarchyId(context);
    }
    return level;
  }

  // SQLite sorts a level that is too large for its memory on the disk.
  #insertNextLevel(
    { tempDb, cancellationToken }: PipelineContext,
    level: number,
    beforeParents: number,
  ): void {
    cancellationToken.throwIfCancelled();
    // All rows after `beforeParents` belong to the level above. `CROSS JOIN` makes SQLite start
    // from these parents and find the children by the index. A parent "b" with the path ["a"]
    // gives its children ["a","b"]; a root "a" with the path [] gives them ["a"].
    tempDb.run(
      `INSERT OR IGNORE INTO hierarchy (source_uid, level, new_state_id, sequence, idPath)
       SELECT child.source_uid, ?, child.id, child.sequence, ${CHILD_PATH}
       FROM hierarchy AS parent
       CROSS JOIN new_state AS child INDEXED BY idx_new_state_container_id
         ON child.container = parent.source_uid
       WHERE parent.id > ?
       ORDER BY child.id`,
      level,
      beforeParents,
    );
  }

  // Looking for each block would take a quarter of the stage's time.
  #holdsAllBlocks({ tempDb }: PipelineContext): boolean {
    const { missing } = tempDb.get<{ missing: number }>(
      "SELECT (SELECT COUNT(*) FROM new_state) - (SELECT COUNT(*) FROM hierarchy) AS missing",
    )!;
    return missing === 0;
  }

  /** Roots are made of what no root leads to: blocks with an unknown parent, circles, and all below them. */
  insertOrphanHierarchyRows(context: PipelineContext): number {
    context.cancellationToken.throwIfCancelled();
    // Orphans aren't ordered among themselves: each gets level 1 and no ancestors, even if its
    // parent is one of them. Two orphans can share a name, so duplicates are still ignored here.
    const { changes: count } = context.tempDb.run(`
      INSERT OR IGNORE INTO hierarchy (source_uid, level, new_state_id, sequence)
      SELECT source_uid, 1, id, sequence FROM new_state
      WHERE NOT EXISTS (SELECT 1 FROM hierarchy WHERE hierarchy.source_uid = new_state.source_uid)
      ORDER BY id`);
    if (count > 0) {
      context.logger.warn("Orphan blocks detected (invalid container references)", { count });
      context.pushWarning({
        stage: this.name,
        code: "ORPHAN_BLOCKS",
        message: `${count} orphan blocks with invalid container references treated as roots`,
        details: { count },
      });
    }
    return count;
  }

  /**
   * Compares ids and not names, because the name of a dropped block does have a row, that of the
   * first block.
   */
  #findDroppedUids({ tempDb }: PipelineContext): string[] {
    const rows = tempDb.all<{ source_uid: string }>(`
      SELECT source_uid FROM new_state
      WHERE id NOT IN (SELECT new_state_id FROM hierarchy) ORDER BY id`);
    return rows.map(({ source_uid }) => source_uid);
  }

  warnOnDuplicateSourceUids(context: PipelineContext, droppedUids: readonly string[]): void {
    const count = droppedUids.length;
    if (count === 0) return;
    // `count` tells blocks and this list tells names: three blocks called "root" give a count of 2
    // and one name.
    const sourceUids = [...new Set(droppedUids)];
    const details = { count, sourceUids };
    context.logger.warn("Duplicate source_uids collapsed in hierarchy (first-writer-wins)", details);
    context.pushWarning({
      stage: this.name,
      code: "DUPLICATE_SOURCE_UID",
      message: `${count} duplicate source_uid block(s) ignored (first-writer-wins): ${sourceUids.join(", ")}`,
      details,
    });
  }

  /** The blocks keep their places in the vault, so later stages only need to find them here. */
  executeReparseMode(context: PipelineContext): void {
    const { tempDb, logger } = context;
    logger.info("Reparse mode: skipping hierarchy calculation");
    context.emitProgress(0, "Reparse mode - computing hierarchy stats");
    // Counted in `new_state`, since the table written below puts every block at level 1.
    const { rootCount } = tempDb.get<{ rootCount: number }>(
      "SELECT COUNT(*) AS rootCount FROM new_state WHERE container IS NULL",
    )!;
    context.emitProgress(50, "Creating minimal hierarchy table");
    tempDb.run(`
      INSERT OR IGNORE INTO hierarchy (source_uid, level, new_state_id, sequence)
      SELECT source_uid, 1, id, sequence FROM new_state ORDER BY id`);
    logger.info("Reparse mode: hierarchy stage complete", { rootCount });
    context.emitProgress(100, `Reparse mode - ${rootCount} root blocks`);
    this.#provide(context, { maxLevel: 1, rootCount });
  }

  #provide(context: PipelineContext, metadata: HierarchyMetadata): void {
    context.provide(this.providesMetadata, metadata);
  }
}

/**
 * 0 for an empty table, which ends the search for levels before its first round.
 */
function lastHierarchyId({ tempDb }: PipelineContext): number {
  return tempDb.get<{ id: number }>("SELECT COALESCE(MAX(id), 0) AS id FROM hierarchy")!.id;
}

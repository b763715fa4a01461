/*
 * Removes blocks from `new_state` until no `source_uid` occurs twice, and reports how many went.
 * `execute` hands the work to `#resolve`, which goes through the repeated values page by page: for
 * each one it first merges the source files of its entries, then deletes the surplus blocks. The
 * totals become a warning, if there are any, and the metadata of the stage. A reparse run changes
 * nothing, but still provides metadata with zeros.
 */
import type { PipelineContext } from "../framework/pipeline-context.ts";
import { toSourceFile } from "../shared/with-source-file.ts";
import type { ContextPipelineStage } from "./context-pipeline-stage.ts";

/**
 * The first two count values of `source_uid`, the last counts blocks: three blocks with the same
 * value are one duplicate found and two blocks removed.
 */
export interface DuplicateResolutionMetadata {
  readonly duplicatesFound: number;
  readonly duplicatesResolved: number;
  readonly blocksRemoved: number;
}

const VALUES_BETWEEN_PROGRESS = 50;

// One that several files hold goes only when none of them has it any more.
const KEEP_FILES = `
  UPDATE new_state SET metadata = json_set(metadata, '$.sourceFile', json(join_files(found.files)))
  FROM (
    SELECT source_uid, json_group_array(metadata -> '$.sourceFile') AS files FROM new_state
    WHERE source_uid = :uid AND is_entry AND json_valid(metadata) AND metadata -> '$.sourceFile' IS NOT NULL
    GROUP BY source_uid HAVING count(DISTINCT metadata -> '$.sourceFile') > 1
  ) AS found
  WHERE new_state.source_uid = found.source_uid AND is_entry AND json_valid(metadata)`;

/**
 * SQL hands over a JSON array whose items are a file or a list of files.
 * `["a.md",["a.md","b.md"]]` is flattened by one level to three names before `toSourceFile` sees
 * it. The result has to be JSON text again, as the query passes it to `json()`.
 */
const joinFiles = (files: string): string =>
  JSON.stringify(toSourceFile((JSON.parse(files) as (string | string[])[]).flat()));

/** Leaves one block for each `source_uid`: all later stages take it for the identity of the block. */
export class DuplicateResolutionStage implements ContextPipelineStage {
  readonly name = "duplicate-resolution";
  readonly requiresTables = ["new_state"];
  readonly requiresMetadata = ["transformation"];
  readonly providesMetadata = "duplicateResolution";

  async execute(context: PipelineContext): Promise<void> {
    const { logger } = context;
    if (context.refs.isReparseMode) {
      logger.info("Reparse mode: skipping duplicate resolution");
      context.emitProgress(100, "Reparse mode - skipping duplicate resolution");
      this.#provide(context, 0, 0);
      return;
    }
    logger.info("Starting duplicate source_uid resolution");
    context.emitProgress(0, "Checking for duplicate source_uids");
    const { found, removed } = await this.#resolve(context);
    if (found === 0) {
      logger.info("No duplicate source_uids found");
      context.emitProgress(100, "No duplicates to resolve");
    } else {
      const details = { duplicatesFound: found, blocksRemoved: removed };
      context.pushWarning({
        stage: this.name,
        code: "DUPLICATES_RESOLVED",
        message: `Resolved ${found} duplicate source_uid conflicts, removed ${removed} blocks`,
        details,
      });
      logger.info("Duplicate resolution complete", details);
      context.emitProgress(100, `Resolved ${found} duplicates`);
    }
    this.#provide(context, found, removed);
  }

  async #resolve(context: PipelineContext): Promise<{ found: number; removed: number }> {
    const { tempDb, logger } = context;
    // `KEEP_FILES` calls this function, so it has to exist before the first of those statements
    // runs.
    tempDb.defineFunction("join_files", joinFiles);
    let found = 0;
    let removed = 0;
    for await (const page of tempDb.iterateDuplicateSourceUids()) {
      if (found === 0) {
        logger.warn("Duplicate source_uids detected");
        context.emitProgress(20, "Resolving duplicate source_uids");
      }
      for (const sourceUid of page) {
        context.cancellationToken.throwIfCancelled();
        // Must come before the deletion, which takes the file names of the removed blocks with it.
        // It writes the joined files to all entries with this value that have valid metadata, so
        // it needn't know which block will stay.
        tempDb.run(KEEP_FILES, { uid: sourceUid });
        const blocksRemoved = await tempDb.deleteDuplicateVictimsForSourceUid(sourceUid);
        found += 1;
        removed += blocksRemoved;
        logger.debug("Resolved duplicate source_uid", { source_uid: sourceUid, blocksRemoved });
        if (found % VALUES_BETWEEN_PROGRESS === 0) {
          // Stays from 20 to below 90, however many values there are: 50 gives 25, 650 gives 85,
          // and 700 starts at 20 again.
          context.emitProgress(20 + (found % 700) / 10, `Resolved ${found} duplicate source_uids`);
        }
      }
    }
    return { found, removed };
  }

  /**
   * A value that can't be resolved makes the stage throw, so on this path the values found and
   * resolved are the same number.
   */
  #provide(context: PipelineContext, found: number, removed: number): void {
    const metadata: DuplicateResolutionMetadata = {
      duplicatesFound: found,
      duplicatesResolved: found,
      blocksRemoved: removed,
    };
    context.provide(this.providesMetadata, metadata);
  }
}

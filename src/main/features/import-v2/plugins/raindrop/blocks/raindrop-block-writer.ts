import type { PluginBlockOutput } from "../../../framework/plugin-block-output.ts";
import type { PluginContext } from "../../../framework/plugin-context.ts";
import { RECOMMENDED_BATCH_SIZE } from "../../../framework/recommended-batch-size.ts";
import type { TempDbBlock } from "../../../framework/temp-db-block.ts";
import { toTempDbBlock } from "../../../shared/to-temp-db-block.ts";

const createStats = () => ({
  ...{ bookmarksProcessed: 0, highlightsProcessed: 0, notesProcessed: 0 },
  ...{ excerptsProcessed: 0, foldersProcessed: 0, blocksWritten: 0 },
});

type Counter = keyof ReturnType<typeof createStats>;

const COUNTERS: Readonly<Record<string, Counter>> = {
  bookmark: "bookmarksProcessed",
  highlight: "highlightsProcessed",
  note: "notesProcessed",
  "highlight-note": "notesProcessed",
  excerpt: "excerptsProcessed",
  folder: "foldersProcessed",
};

/** Writes the blocks of one import in batches, and counts what they are. */
export class RaindropBlockWriter {
  readonly stats = createStats();
  #pending: TempDbBlock[] = [];

  async write(blocks: Iterable<PluginBlockOutput>, context: PluginContext): Promise<void> {
    for (const block of blocks) {
      this.recordBlockStats(block);
      this.#pending.push(toTempDbBlock(block));
      if (this.#pending.length < RECOMMENDED_BATCH_SIZE) continue;
      await this.flush(context);
      context.cancellationToken.throwIfCancelled();
    }
  }

  async flush({ tempDb }: PluginContext): Promise<void> {
    if (this.#pending.length === 0) return;
    await tempDb.insertNewStateBlocksBatch(this.#pending);
    this.stats.blocksWritten += this.#pending.length;
    this.#pending = [];
  }

  recordBlockStats({ metadata }: PluginBlockOutput): void {
    const counter = COUNTERS[metadata?.processed_data?.blockType ?? ""];
    if (counter) this.stats[counter] += 1;
  }
}

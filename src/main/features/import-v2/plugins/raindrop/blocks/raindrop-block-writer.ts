import { Pages } from "../../../../../libs/pages.ts";
import type { PluginBlockOutput } from "../../../framework/plugin-block-output.ts";
import type { PluginContext } from "../../../framework/plugin-context.ts";
import type { TempDbBlock } from "../../../framework/temp-db-block.ts";
import { toTempDbBlock } from "../../../shared/to-temp-db-block.ts";

const createStats = () => ({
  bookmarksProcessed: 0,
  highlightsProcessed: 0,
  notesProcessed: 0,
  excerptsProcessed: 0,
  foldersProcessed: 0,
  blocksWritten: 0,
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
  readonly #pages = new Pages<TempDbBlock>();

  async write(blocks: Iterable<PluginBlockOutput>, context: PluginContext): Promise<void> {
    for (const block of blocks) {
      this.recordBlockStats(block);
      const page = this.#pages.add(toTempDbBlock(block));
      if (!page) continue;
      await this.#insert(page, context);
      context.cancellationToken.throwIfCancelled();
    }
  }

  async flush(context: PluginContext): Promise<void> {
    await this.#insert(this.#pages.end(), context);
  }

  async #insert(page: readonly TempDbBlock[], { tempDb }: PluginContext): Promise<void> {
    if (page.length > 0) await tempDb.insertNewStateBlocksBatch(page);
    this.stats.blocksWritten += page.length;
  }

  recordBlockStats({ metadata }: PluginBlockOutput): void {
    const counter = COUNTERS[metadata?.processed_data?.blockType ?? ""];
    if (counter) this.stats[counter] += 1;
  }
}

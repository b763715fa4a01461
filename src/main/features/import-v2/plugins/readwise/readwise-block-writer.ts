import { Pages } from "../../../../libs/pages.ts";
import type { PluginBlockOutput } from "../../framework/plugin-block-output.ts";
import type { PluginContext } from "../../framework/plugin-context.ts";
import type { TempDbBlock } from "../../framework/temp-db-block.ts";

/** Writes the blocks of one import in batches, and counts what they are. */
export class ReadwiseBlockWriter {
  readonly counts = { citation: 0, highlight: 0, note: 0 };
  blocksWritten = 0;
  readonly #pages = new Pages<TempDbBlock>();
  readonly #context: Pick<PluginContext, "tempDb" | "cancellationToken">;
  readonly #convert: (block: PluginBlockOutput) => TempDbBlock;
  readonly #onBatch: () => void;

  constructor(
    context: Pick<PluginContext, "tempDb" | "cancellationToken">,
    convert: (block: PluginBlockOutput) => TempDbBlock,
    onBatch: () => void,
  ) {
    this.#context = context;
    this.#convert = convert;
    this.#onBatch = onBatch;
  }

  async write(blocks: Iterable<PluginBlockOutput>): Promise<void> {
    for (const block of blocks) {
      this.#count(block.metadata?.processed_data?.blockType);
      const page = this.#pages.add(this.#convert(block));
      if (!page) continue;
      await this.#insert(page);
      this.#context.cancellationToken.throwIfCancelled();
      this.#onBatch();
    }
  }

  async flush(): Promise<void> {
    await this.#insert(this.#pages.end());
  }

  async #insert(page: readonly TempDbBlock[]): Promise<void> {
    if (page.length > 0) await this.#context.tempDb.insertNewStateBlocksBatch(page);
    this.blocksWritten += page.length;
  }

  #count(blockType: string | undefined): void {
    if (blockType === "citation" || blockType === "highlight" || blockType === "note") {
      this.counts[blockType] += 1;
    }
  }
}

import type { PluginBlockOutput } from "../../framework/plugin-block-output.ts";
import type { PluginContext } from "../../framework/plugin-context.ts";
import { RECOMMENDED_BATCH_SIZE } from "../../framework/recommended-batch-size.ts";
import type { TempDbBlock } from "../../framework/temp-db-block.ts";

/** Writes the blocks of one import in batches, and counts what they are. */
export class ReadwiseBlockWriter {
  readonly counts = { citation: 0, highlight: 0, note: 0 };
  blocksWritten = 0;
  #pending: TempDbBlock[] = [];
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
      this.#pending.push(this.#convert(block));
      if (this.#pending.length < RECOMMENDED_BATCH_SIZE) continue;
      await this.flush();
      this.#context.cancellationToken.throwIfCancelled();
      this.#onBatch();
    }
  }

  async flush(): Promise<void> {
    if (this.#pending.length === 0) return;
    await this.#context.tempDb.insertNewStateBlocksBatch(this.#pending);
    this.blocksWritten += this.#pending.length;
    this.#pending = [];
  }

  #count(blockType: string | undefined): void {
    if (blockType === "citation" || blockType === "highlight" || blockType === "note") {
      this.counts[blockType] += 1;
    }
  }
}

import { setImmediate } from "node:timers/promises";
import type { PluginBlockOutput } from "../framework/plugin-block-output.ts";
import type { PluginContext } from "../framework/plugin-context.ts";
import { RECOMMENDED_BATCH_SIZE } from "../framework/recommended-batch-size.ts";
import type { TempDbBlock } from "../framework/temp-db-block.ts";
import { toTempDbBlock } from "./to-temp-db-block.ts";

/** Hands blocks to the import's database, a batch at a time. */
export class BlockWriter {
  readonly #context: Pick<PluginContext, "tempDb" | "cancellationToken">;
  #rows: TempDbBlock[] = [];
  blocksWritten = 0;

  constructor(context: Pick<PluginContext, "tempDb" | "cancellationToken">) {
    this.#context = context;
  }

  async write(blocks: readonly PluginBlockOutput[]): Promise<void> {
    for (const block of blocks) this.#rows.push(toTempDbBlock(block));
    if (this.#rows.length >= RECOMMENDED_BATCH_SIZE) await this.flush();
  }

  async flush(): Promise<void> {
    const { tempDb, cancellationToken } = this.#context;
    if (this.#rows.length > 0) await tempDb.insertNewStateBlocksBatch(this.#rows);
    this.blocksWritten += this.#rows.length;
    this.#rows = [];
    // Lets a cancellation through.
    await setImmediate();
    cancellationToken.throwIfCancelled();
  }
}

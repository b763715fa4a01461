import type { PluginBlockOutput } from "../../../framework/plugin-block-output.ts";
import type { PluginContext } from "../../../framework/plugin-context.ts";
import { flushLocalAiBlocksToTempDb, LOCAL_AI_TEMPDB_BATCH_SIZE } from "./local-ai-blocks.ts";

/** Gathers blocks that come a few at a time, and writes many at once. */
export class BufferedBlockWriter {
  readonly #context: PluginContext;
  #pending: PluginBlockOutput[] = [];

  constructor(context: PluginContext) {
    this.#context = context;
  }

  readonly append = async (blocks: readonly PluginBlockOutput[]): Promise<void> => {
    if (blocks.length >= LOCAL_AI_TEMPDB_BATCH_SIZE) {
      await this.flush();
      await flushLocalAiBlocksToTempDb(blocks, this.#context);
      return;
    }
    this.#pending.push(...blocks);
    if (this.#pending.length >= LOCAL_AI_TEMPDB_BATCH_SIZE) await this.flush();
  };

  async flush(): Promise<void> {
    const blocks = this.#pending;
    this.#pending = [];
    await flushLocalAiBlocksToTempDb(blocks, this.#context);
  }
}

import { Pages } from "../../../../../libs/pages.ts";
import type { PluginBlockOutput } from "../../../framework/plugin-block-output.ts";
import type { PluginContext } from "../../../framework/plugin-context.ts";
import { flushLocalAiBlocksToTempDb, LOCAL_AI_TEMPDB_BATCH_SIZE } from "./local-ai-blocks.ts";

/** Gathers blocks that come a few at a time, and writes many at once. */
export class BufferedBlockWriter {
  readonly #context: PluginContext;
  readonly #pages = new Pages<PluginBlockOutput>(LOCAL_AI_TEMPDB_BATCH_SIZE);

  constructor(context: PluginContext) {
    this.#context = context;
  }

  readonly append = async (blocks: readonly PluginBlockOutput[]): Promise<void> => {
    for (const block of blocks) {
      const page = this.#pages.add(block);
      if (page) await flushLocalAiBlocksToTempDb(page, this.#context);
    }
  };

  async flush(): Promise<void> {
    await flushLocalAiBlocksToTempDb(this.#pages.end(), this.#context);
  }
}

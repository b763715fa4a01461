/*
 * Converts blocks one by one and collects them into pages, each of which is inserted once it is
 * full. What is left in the last page gets to the database only by `flush`, so that has to follow
 * the last `write`.
 */
import { setImmediate } from "node:timers/promises";
import { Pages } from "../../../libs/pages.ts";
import type { PluginBlockOutput } from "../framework/plugin-block-output.ts";
import type { PluginContext } from "../framework/plugin-context.ts";
import type { TempDbBlock } from "../framework/temp-db-block.ts";
import { toTempDbBlock } from "./to-temp-db-block.ts";

/** Hands blocks to the import's database, a page at a time. */
export class BlockWriter {
  readonly #context: Pick<PluginContext, "tempDb" | "cancellationToken">;
  readonly #onPage: () => void;
  readonly #pages = new Pages<TempDbBlock>();
  /**
   * Counts inserted blocks only; those that wait in an unfinished page are missing until `flush`.
   */
  blocksWritten = 0;

  constructor(context: Pick<PluginContext, "tempDb" | "cancellationToken">, onPage: () => void = () => {}) {
    this.#context = context;
    this.#onPage = onPage;
  }

  async write(blocks: Iterable<PluginBlockOutput> | AsyncIterable<PluginBlockOutput>): Promise<void> {
    for await (const block of blocks) {
      const page = this.#pages.add(toTempDbBlock(block));
      if (!page) continue;
      await this.#insert(page);
      // Called after the insertion, so `blocksWritten` already includes the page. `flush` doesn't
      // call it.
      this.#onPage();
    }
  }

  async flush(): Promise<void> {
    await this.#insert(this.#pages.end());
  }

  async #insert(page: readonly TempDbBlock[]): Promise<void> {
    const { tempDb, cancellationToken } = this.#context;
    // `flush` may come with nothing left. The check for cancellation below still runs then.
    if (page.length > 0) await tempDb.insertNewStateBlocksBatch(page);
    this.blocksWritten += page.length;
    // Lets a cancellation through.
    await setImmediate();
    cancellationToken.throwIfCancelled();
  }
}

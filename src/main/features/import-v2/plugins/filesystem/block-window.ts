import type { PluginBlockOutput } from "../../framework/plugin-block-output.ts";

/** How many blocks wait in memory until they are written. */
export const PER_DIRECTORY_FLUSH_THRESHOLD = 1000;

/** Collects blocks, and hands them on in windows. A file and its text always go together. */
export class BlockWindow {
  emittedCount = 0;
  readonly #write: (blocks: readonly PluginBlockOutput[]) => Promise<void>;
  #blocks: PluginBlockOutput[] = [];

  constructor(write: (blocks: readonly PluginBlockOutput[]) => Promise<void>) {
    this.#write = write;
  }

  async add(group: readonly PluginBlockOutput[]): Promise<void> {
    if (this.#blocks.length + group.length > PER_DIRECTORY_FLUSH_THRESHOLD) await this.flush();
    for (const block of group) this.#blocks.push(block);
    if (this.#blocks.length >= PER_DIRECTORY_FLUSH_THRESHOLD) await this.flush();
  }

  async flush(): Promise<void> {
    if (this.#blocks.length === 0) return;
    const blocks = this.#blocks;
    this.#blocks = [];
    await this.#write(blocks);
    this.emittedCount += blocks.length;
  }
}

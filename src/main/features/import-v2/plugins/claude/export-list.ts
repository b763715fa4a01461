import type { PluginContext } from "../../framework/plugin-context.ts";
import { UnusableExportError } from "../../shared/unusable-export-error.ts";
import { readJsonList } from "../ai-conversations/read-json-list.ts";

interface ExportListOptions<Item> {
  readonly path: string;
  /** "conversation". */
  readonly itemName: string;
  /** Makes a record of an item, or refuses it. Positions count from 1. */
  readonly readItem: (value: unknown, position: number) => Item;
}

const CHUNK_BYTES = 1024 * 1024;
const HEAD_BYTES = 4096;

/**
 * The list that a file of the export holds. All of it together may not fit into memory, so it is read twice: a damaged
 * file must be known before anything is imported.
 */
export class ExportList<Item> {
  readonly #context: PluginContext;
  readonly #options: ExportListOptions<Item>;

  constructor(context: PluginContext, options: ExportListOptions<Item>) {
    this.#context = context;
    this.#options = options;
  }

  async *read(): AsyncGenerator<Item> {
    const { fsApi, cancellationToken } = this.#context;
    const { path, itemName, readItem } = this.#options;
    let position = 0;
    const chunks = fsApi.createReadStream(path, { highWaterMark: CHUNK_BYTES });
    for await (const value of readJsonList(chunks, "Claude", itemName)) {
      cancellationToken.throwIfCancelled();
      position += 1;
      yield readItem(value, position);
    }
  }

  /** Refuses a file that holds anything else than a list. One that is empty is only told to be so when it is read. */
  async assertIsList(): Promise<void> {
    const { path, itemName } = this.#options;
    const { fsApi } = this.#context;
    const chunks: Uint8Array[] = await fsApi.createReadStream(path, { end: HEAD_BYTES - 1 }).toArray();
    const head = Buffer.concat(chunks)
      .toString()
      .replace(/^\uFEFF/, "")
      .trimStart();
    if (head === "" || head.startsWith("[")) return;
    const reason = `Structural Claude ${fsApi.basename(path)} must contain a ${itemName} array.`;
    throw new UnusableExportError(`${reason} ${adviceFor(head)}`);
  }
}

function adviceFor(head: string): string {
  return head.includes('"chat_messages"')
    ? "This is a single conversation as Claude's web page loads it. Ask Claude for an export of your data, which holds all of them."
    : "Please choose the whole export, as you have downloaded it, or ask Claude for it again.";
}

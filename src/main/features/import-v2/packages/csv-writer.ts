import { once } from "node:events";
import type { WriteStream } from "node:fs";
import { finished } from "node:stream/promises";
import type { WorkerFsApi } from "../../../filesystem/worker/worker-fs-api.ts";
import type { DiffType } from "../framework/write-block-row.ts";
import { toCsvLine } from "./csv-line.ts";

/** A block as the CSV files of an event package hold it. Its JSON texts are copied as they are. */
export interface CsvBlock {
  readonly source_uid: string;
  readonly content: string | null;
  readonly ctime: number | null;
  readonly mtime: number | null;
  readonly structure_type: string | null;
  /** The `source_uid` of the parent. */
  readonly container: string | null;
  readonly sequence: number | null;
  readonly additional_dates?: string | null;
  readonly metadata?: string | null;
  readonly is_boundary?: number | null;
  readonly is_entry?: number | null;
  readonly diff_type?: DiffType;
  /** The JSON text of the changed properties. */
  readonly changes?: string | null;
  /** The row of the block in the vault. */
  readonly block_primary_key?: number | null;
  readonly block_root_id?: number | null;
}

export interface CsvWriterConfig {
  readonly fsApi: Pick<WorkerFsApi, "createWriteStream" | "writeFile">;
  readonly outputPath: string;
  /** Says of each block what the event did to it. */
  readonly includeDiff?: boolean;
  readonly diffOnly?: boolean;
  /** Otherwise nothing is written before the end. */
  readonly streaming?: boolean;
  /** A first line that readers skip. */
  readonly schemaComment?: string;
  readonly includeIdentityColumns?: boolean;
}

const STREAM_BUFFER_BYTES = 1024 * 1024;

type CsvValue = string | number;
type Column = readonly [name: string, read: (block: CsvBlock) => CsvValue | null | undefined];

const BLOCK_COLUMNS: readonly Column[] = [
  ["sourceUid", (block) => block.source_uid],
  ["content", (block) => block.content],
  ["ctime", (block) => block.ctime],
  ["mtime", (block) => block.mtime],
  ["container", (block) => block.container],
  ["sequence", (block) => block.sequence],
  ["structureType", (block) => block.structure_type],
  ["additionalDates", (block) => block.additional_dates || "{}"],
  ["metadata", (block) => block.metadata || "{}"],
];
const DIFF_COLUMNS: readonly Column[] = [
  ["diff_type", (block) => block.diff_type],
  ["changes", (block) => block.changes || "[]"],
];
const IDENTITY_COLUMNS: readonly Column[] = [
  ["block_primary_key", (block) => block.block_primary_key],
  ["block_root_id", (block) => block.block_root_id],
];
const FLAG_COLUMNS: readonly Column[] = [
  ["is_boundary", (block) => block.is_boundary ?? 0],
  ["is_entry", (block) => block.is_entry ?? 0],
];

/** Writes blocks into a CSV file of an event package, a page at a time. */
export class CsvWriter {
  readonly #config: CsvWriterConfig;
  readonly #columns: readonly Column[];
  #stream: WriteStream | undefined;
  #buffered: string[] | undefined;
  #rowCount = 0;

  constructor(config: CsvWriterConfig) {
    this.#config = config;
    this.#columns = [
      ...BLOCK_COLUMNS,
      ...(config.includeDiff ? DIFF_COLUMNS : []),
      ...(config.includeIdentityColumns ? IDENTITY_COLUMNS : []),
      ...FLAG_COLUMNS,
    ];
  }

  async initialize(): Promise<void> {
    const { fsApi, outputPath, streaming, schemaComment } = this.#config;
    const start = (schemaComment ? `${schemaComment}\n` : "") + toCsvLine(this.buildHeaders());
    if (!streaming) {
      this.#buffered = [start];
      return;
    }
    this.#stream = fsApi.createWriteStream(outputPath, { highWaterMark: STREAM_BUFFER_BYTES });
    // A failure is told by the next write, or at the end.
    this.#stream.on("error", () => {});
    await this.#write(start);
  }

  async writeBlocks(blocks: readonly CsvBlock[]): Promise<void> {
    if (!this.#stream && !this.#buffered)
      throw new Error("CsvWriter not initialized. Call initialize() first.");
    let text = "";
    for (const block of blocks) {
      if (this.#config.diffOnly && block.diff_type === "unchanged") continue;
      text += toCsvLine(this.#columns.map(([, read]) => read(block)));
      this.#rowCount += 1;
    }
    if (!text) return;
    if (this.#buffered) this.#buffered.push(text);
    else await this.#write(text);
  }

  async close(): Promise<void> {
    if (this.#buffered) {
      await this.#config.fsApi.writeFile(this.#config.outputPath, this.#buffered.join(""));
      this.#buffered = undefined;
    }
    if (this.#stream) await finished(this.#stream.end());
  }

  /** Lets go of a file that will not be completed. */
  abort(): void {
    this.#stream?.destroy();
  }

  /** The header does not count. */
  getRowCount(): number {
    return this.#rowCount;
  }

  buildHeaders(): string[] {
    return this.#columns.map(([name]) => name);
  }

  blockToRecord(block: CsvBlock): Record<string, CsvValue> {
    return Object.fromEntries(this.#columns.map(([name, read]) => [name, read(block) ?? ""]));
  }

  async #write(text: string): Promise<void> {
    if (!this.#stream) throw new Error("Stream not initialized");
    if (this.#stream.errored) throw this.#stream.errored;
    if (!this.#stream.write(text)) await once(this.#stream, "drain");
  }
}

import { pipeline } from "node:stream/promises";
import { CsvError } from "csv-parse";
import { Pages } from "../../../../libs/pages.ts";
import type { PipelineContext } from "../../framework/pipeline-context.ts";
import type { StageLogger } from "../../framework/stage-logger.ts";
import type { TempDatabase } from "../../framework/temp-database.ts";
import type { TempDbBlock } from "../../framework/temp-db-block.ts";
import { type CsvRecord, createCsvParser } from "../../shared/csv.ts";
import type { ContextPipelineStage } from "../context-pipeline-stage.ts";
import { csvRowToTempDbBlock } from "./csv-row-to-temp-db-block.ts";

const INSERT_DIFF = "INSERT INTO diff_result (source_uid, diff_type, changes) VALUES (?, 'added', '[]')";

/** Takes the blocks of an event package for what an import has read, every one of them new. */
export class CsvReadStage implements ContextPipelineStage {
  readonly name = "csv_read";
  readonly requiresTables = [];
  readonly providesTable = "new_state";
  readonly requiresMetadata = [];
  readonly providesMetadata = "extraction";

  readonly #csvPath: string;
  readonly #datasourceName: string;
  readonly #csvBytes: number;

  /** Reads only so many bytes of a file whose end is missing. */
  constructor(csvPath: string, datasourceName: string, csvBytes = Number.POSITIVE_INFINITY) {
    this.#csvPath = csvPath;
    this.#datasourceName = datasourceName;
    this.#csvBytes = csvBytes;
  }

  async execute(context: PipelineContext): Promise<void> {
    const { logger, fsApi } = context;
    const { size: fileSize } = await fsApi.stat(this.#csvPath);
    if (fileSize === 0) throw new Error("CSV file is empty");
    logger.info("Starting CSV read", { csvPath: this.#csvPath, fileSize });
    const totalRows = await this.streamCsvToTempDb(context, fileSize);
    logger.info("CSV read complete", { totalRows });
    this.provideSyntheticMetadata(context, totalRows);
  }

  /** Answers how many blocks there are. */
  async streamCsvToTempDb(context: PipelineContext, fileSize?: number): Promise<number> {
    const { fsApi, logger, tempDb } = context;
    const file = fsApi.createReadStream(this.#csvPath, { end: this.#csvBytes - 1 });
    let blockCount = 0;
    let rowId = 0;
    const pages = new Pages<TempDbBlock>();
    const write = async (page: readonly TempDbBlock[]) => {
      if (page.length === 0) return;
      await this.flushBatch(tempDb, page, logger);
      blockCount += page.length;
      if (fileSize) context.emitProgress((file.bytesRead / fileSize) * 100, `Read ${blockCount} blocks`);
    };
    const readRows = async (rows: AsyncIterable<Partial<CsvRecord>>) => {
      for await (const row of rows) {
        rowId += 1;
        if (!row.sourceUid) {
          logger.warn("Skipping row with missing sourceUid", { rowId });
          continue;
        }
        const page = pages.add(csvRowToTempDbBlock(row));
        // The parser waits meanwhile, so no more than a page is in memory.
        if (page) await write(page);
      }
      await write(pages.end());
    };
    try {
      await pipeline(file, createCsvParser({ relaxColumnCount: true }), readRows);
    } catch (error) {
      if (!(error instanceof CsvError)) throw error;
      throw new Error(`CSV parse error: ${error.message}`, { cause: error });
    }
    return blockCount;
  }

  async flushBatch(tempDb: TempDatabase, blocks: readonly TempDbBlock[], logger: StageLogger): Promise<void> {
    await tempDb.insertNewStateBlocksBatch(blocks);
    tempDb.transactionSync(() => {
      for (const { source_uid } of blocks) tempDb.run(INSERT_DIFF, source_uid);
    });
    logger.debug("Flushed batch", { blockCount: blocks.length });
  }

  /** What the stages that have nothing to do here would have told the later ones. */
  provideSyntheticMetadata(context: PipelineContext, blockCount: number): void {
    const datasourceName = this.#datasourceName;
    context.provide("extraction", { blockCount });
    context.provide("transformation", { blockCount, pluginMetadata: {}, datasourceName });
    context.provide("diff", {
      stats: { added: blockCount, modified: 0, deleted: 0, unchanged: 0 },
      isNewDatastore: true,
    });
    context.provide("duplicateResolution", { duplicatesFound: 0, duplicatesResolved: 0, blocksRemoved: 0 });
    context.provide("cleanup", {
      success: true,
      resourceCount: 0,
      resourcesCopied: 0,
      resourcesDeduplicated: 0,
      sourceArchived: false,
    });
  }
}

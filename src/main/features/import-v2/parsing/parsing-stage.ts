/*
 * Parses the new or changed blocks of an import and stores their annotated text in the table
 * parsed. The stage reads the ids page by page, loads and parses each block on its own within one
 * transaction per page, and collects statistics on the way. Between pages it reports progress and
 * can be cancelled. A block that fails is stored as plain text and counted, so one bad text
 * doesn't end the import; the failures are summed up in a single warning at the end.
 */
import { setImmediate } from "node:timers/promises";
import { type PlainRecord, parseRecord } from "../../../../../shared/values.ts";
import { messageOf } from "../../../libs/message-of.ts";
import { RECOMMENDED_BATCH_SIZE } from "../../../libs/pages.ts";
import type { OffsetContent } from "../framework/offset-content.ts";
import type { PipelineContext } from "../framework/pipeline-context.ts";
import type { ContextPipelineStage } from "../pipeline/context-pipeline-stage.ts";
import { kestruneBlockParser, plainBlockText } from "./parse-block.ts";
import { ParsingStatistics } from "./parsing-statistics.ts";
import { textDatasourceOf } from "./text-datasource.ts";

// What a text is annotated with depends on its metadata, too: a picture may come later than the message that shows it.
// The order of the join keeps the pages in the order of the blocks, without sorting them.
const SELECT_PAGE = `
  SELECT block.id FROM new_state AS block
  CROSS JOIN diff_result AS diff ON diff.source_uid = block.source_uid
  WHERE block.id > ? AND (
    diff.diff_type = 'added' OR diff.diff_type = 'modified'
      AND EXISTS (SELECT 1 FROM json_each(diff.changes) WHERE value ->> 'property' IN ('content', 'metadata'))
  )
  ORDER BY block.id LIMIT ${RECOMMENDED_BATCH_SIZE}`;
const SELECT_BLOCK = "SELECT source_uid, content, metadata FROM new_state WHERE id = ?";
const INSERT_PARSED = "INSERT INTO parsed (source_uid, offset_content) VALUES (?, ?)";

interface BlockRow {
  readonly source_uid: string;
  readonly content: string;
  readonly metadata: string;
}

/** Gives each block whose text or metadata are new its annotated text. */
export class ParsingStage implements ContextPipelineStage {
  readonly name = "parsing";
  readonly requiresTables = ["new_state"];
  readonly providesTable = "parsed";
  readonly requiresMetadata = ["hierarchy"];
  readonly providesMetadata = "parsing";

  /**
   * Both new_state and diff_result must be filled before this runs. Blocks that the query passes
   * over get no row in parsed.
   */
  async execute(context: PipelineContext): Promise<void> {
    const { tempDb, cancellationToken } = context;
    const { added, modified } = await tempDb.getDiffStats();
    const statistics = new ParsingStatistics();
    // Each page goes on behind the last id of the one before, so no block is skipped or read
    // twice. Starting at 0 relies on ids being positive.
    let lastId = 0;
    while (true) {
      // Checked outside the transaction, so a cancellation never cuts a page in half: pages that
      // are done stay written.
      cancellationToken.throwIfCancelled();
      const page = tempDb.all<{ id: number }>(SELECT_PAGE, lastId);
      if (page.length === 0) break;
      // One block at a time is in memory: a single one can hold the output of a program.
      tempDb.transactionSync(() => {
        for (const { id } of page) this.#parseBlock(context, id, statistics);
      });
      // Without this step the same page would be read again and the loop would never end.
      lastId = page.at(-1)!.id;
      // Stops at 99 because 100 is left to the final report. With 500 of 2000 blocks done, it
      // gives 25.
      const percent = Math.min(99, Math.round((statistics.totalProcessed / (added + modified)) * 100));
      context.emitProgress(percent, `Parsed ${statistics.totalProcessed} blocks`);
      // Lets a cancellation through.
      await setImmediate();
    }
    this.#report(context, statistics);
  }

  /**
   * Writes a row whether or not the parsing worked. A failed block is passed to both addFailure
   * and addBlock, which is why it appears in the total as well as among the errors.
   */
  #parseBlock(context: PipelineContext, id: number, statistics: ParsingStatistics): void {
    const { tempDb } = context;
    const { source_uid, ...block } = tempDb.get<BlockRow>(SELECT_BLOCK, id)!;
    const { parsed, metadata, failure } = parseImportedText(context, block);
    if (failure !== undefined) statistics.addFailure(source_uid, failure);
    statistics.addBlock(block.content, metadata, parsed);
    tempDb.run(INSERT_PARSED, source_uid, JSON.stringify(parsed));
  }

  /**
   * Gives one warning for the whole run instead of one per block, with sample issues as details.
   * The metadata are provided even if nothing was parsed.
   */
  #report(context: PipelineContext, statistics: ParsingStatistics): void {
    const metadata = statistics.toMetadata();
    const { totalProcessed, errorCount, diagnostics } = metadata;
    if (errorCount > 0) {
      context.pushWarning({
        stage: this.name,
        code: "BLOCK_PARSE_FAILED",
        message: `${errorCount} of ${totalProcessed} blocks could not be parsed and are kept as plain text`,
        details: { sampleIssues: diagnostics.sampleIssues },
      });
    }
    context.emitProgress(100, `Parsed ${totalProcessed} blocks`);
    context.provide(this.providesMetadata, metadata);
  }
}

/**
 * Asks only for the parts of a context that choose the data source, so a caller needs no database
 * to parse a text.
 */
interface TextSource {
  readonly refs: PipelineContext["refs"];
  readonly input: Pick<PipelineContext["input"], "datasourceName">;
}

/** Text that can't be parsed stays as it is. */
export function parseImportedText(
  { refs, input }: TextSource,
  { content, metadata: json }: Omit<BlockRow, "source_uid">,
): { readonly parsed: OffsetContent; readonly metadata: PlainRecord; readonly failure?: string } {
  const metadata = parseRecord(json) ?? {};
  // Added before parsing because links to the blocks of footnotes contain it. It goes into the
  // freshly parsed record, and the stored metadata stay as they are.
  metadata.datastoreId = refs.datastoreId;
  // The most specific name wins: a Word document inside a Markdown import is read as "word". The
  // name in the input counts only if neither the metadata nor the refs have one.
  const datasource = textDatasourceOf(metadata) ?? refs.datasourceName ?? input.datasourceName;
  try {
    return { parsed: kestruneBlockParser(content, datasource, metadata), metadata };
  } catch (error) {
    // The error becomes a message in the result instead of being thrown, so the transaction around
    // the page goes on with the next block.
    return { parsed: plainBlockText(content), metadata, failure: messageOf(error) };
  }
}

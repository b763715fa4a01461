/*
 * Tallies what the parsing of an import's blocks yields. Blocks come in through addBlock and
 * failures through addFailure; both add to the same running counters, and toMetadata turns these
 * into one report. A failure doesn't raise totalProcessed, yet the report subtracts errorCount
 * from it, so annotatedCount is right only if failed blocks are in totalProcessed as well.
 */
import { isRecord, type PlainRecord } from "../../../../../shared/values.ts";
import type { OffsetContent } from "../framework/offset-content.ts";

const MAX_SAMPLE_ISSUES = 10;

/** What the parsing of an import's blocks came to. */
export interface ParsingDiagnostics {
  readonly contentStats: { emptyBlocks: number; characters: number; longestBlock: number };
  readonly metadataStats: {
    hasRootBlockType: number;
    hasProcessedDataBlockType: number;
    noBlockType: number;
    blockTypeValues: Record<string, number>;
  };
  readonly parserOutputStats: { blockAnnotations: number; marks: number };
  /** The first blocks that could not be parsed. */
  readonly sampleIssues: { sourceUid: string; message: string }[];
}

export interface ParsingMetadata {
  readonly annotatedCount: number;
  readonly errorCount: number;
  readonly totalProcessed: number;
  readonly diagnostics: ParsingDiagnostics;
}

export class ParsingStatistics {
  totalProcessed = 0;
  errorCount = 0;
  readonly #blockTypes = new Map<string, number>();
  readonly #content = { emptyBlocks: 0, characters: 0, longestBlock: 0 };
  readonly #metadata = { hasRootBlockType: 0, hasProcessedDataBlockType: 0, noBlockType: 0 };
  readonly #output = { blockAnnotations: 0, marks: 0 };
  readonly #sampleIssues: ParsingDiagnostics["sampleIssues"] = [];

  /**
   * Lengths are counted in UTF-16 units, so an emoji outside the basic plane adds 2 to the
   * characters. A block of blanks alone isn't empty here.
   */
  addBlock(content: string, metadata: PlainRecord, parsed: OffsetContent): void {
    this.totalProcessed += 1;
    this.#content.characters += content.length;
    this.#content.longestBlock = Math.max(this.#content.longestBlock, content.length);
    if (!content) this.#content.emptyBlocks += 1;
    this.#output.blockAnnotations += parsed.blocks.length;
    this.#output.marks += parsed.marks.length;
    this.#addBlockType(metadata);
  }

  addFailure(sourceUid: string, message: string): void {
    this.errorCount += 1;
    // Failures beyond the tenth still raise errorCount, but their messages are dropped, which
    // keeps the report small however many blocks fail.
    if (this.#sampleIssues.length < MAX_SAMPLE_ISSUES) this.#sampleIssues.push({ sourceUid, message });
  }

  /**
   * Only the metadata counts are copied. The other objects in the report are the live counters, so
   * blocks added later also change a report handed out before.
   */
  toMetadata(): ParsingMetadata {
    const { totalProcessed, errorCount } = this;
    return {
      annotatedCount: totalProcessed - errorCount,
      errorCount,
      totalProcessed,
      diagnostics: {
        contentStats: this.#content,
        metadataStats: { ...this.#metadata, blockTypeValues: Object.fromEntries(this.#blockTypes) },
        parserOutputStats: this.#output,
        sampleIssues: this.#sampleIssues,
      },
    };
  }

  /**
   * One block can raise both presence counters, but it enters the tally of types once, with the
   * root type first. A root type of "" beside a processed type of "quote" counts as processed
   * only, and is tallied under "quote".
   */
  #addBlockType({ blockType, processed_data }: PlainRecord): void {
    const processedType = isRecord(processed_data) ? processed_data.blockType : undefined;
    if (blockType) this.#metadata.hasRootBlockType += 1;
    if (processedType) this.#metadata.hasProcessedDataBlockType += 1;
    const type = blockType || processedType;
    if (type) this.#blockTypes.set(String(type), (this.#blockTypes.get(String(type)) ?? 0) + 1);
    else this.#metadata.noBlockType += 1;
  }
}

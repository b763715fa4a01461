/*
 * Builds the analysis of one graph from its rows. `add` passes a row to the outline, the reference
 * counts and the time spans, and keeps the remaining tallies in `#counts`, with pages and blocks
 * going separate ways. `summarize` belongs after the last row, since only then are children,
 * depths and orphans complete. Rows may come in any order, because the outline works with places
 * and not with rows seen before.
 */
import { computeDistributionStats } from "../../../shared/distribution-stats.ts";
import { TimeSpan } from "../../../shared/time-span.ts";
import { getSizeBucket } from "../../../shared/vocabulary/size-bucket.ts";
import { countUp, type Tally } from "../../ai-conversations/tally.ts";
import { isPageRow, type RoamCsvRow } from "../edn/roam-csv-table.ts";
import { isRoamDailyNoteTitle } from "../entities/is-roam-daily-note-title.ts";
import type { RoamText } from "../entities/roam-text.ts";
import { countFeatures } from "./count-features.ts";
import { ReferenceCounts } from "./reference-counts.ts";
import { RoamOutline, type RowPlace } from "./roam-outline.ts";
import type { RoamExportDescription, RoamSourceAnalysis } from "./roam-source-analysis.ts";

/** Roam keeps most levels beside the text. */
const HEADING = /^(#{1,6})\s/;

/** Counts what the table of a graph holds, row by row. */
export class RoamAnalysis {
  readonly #outline: RoamOutline;
  readonly #references = new ReferenceCounts();
  readonly #created = new TimeSpan();
  readonly #edited = new TimeSpan();
  /** Their places. */
  readonly #pages: number[] = [];
  readonly #counts = startCounts();
  /**
   * Kept apart from the counts as it is a maximum. It stays 0 if no block has a higher order.
   */
  #maxBlockOrder = 0;

  /** All places are below the count. */
  constructor(placeCount: number) {
    this.#outline = new RoamOutline(placeCount);
  }

  add(row: RoamCsvRow, text: RoamText, place: RowPlace): void {
    const { uid = "", title = "", string = "" } = row;
    const { contentFeatures, dataQuality } = this.#counts;
    this.#counts.totalRows += 1;
    // Needed for pages as well: the outline takes a parent without a row of its own for missing.
    this.#outline.add(place, string !== "");
    // Empty rows are left out, or they would lower the share of texts that refer to something.
    if (string || title) this.#references.add(text, row.refs);
    // `??` and not `||`: a row with an empty string has no features, even if it has a title.
    const featured = row.string ?? title;
    if (featured) countFeatures(contentFeatures, featured, text);
    if (!uid) dataQuality.missingUidCount += 1;
    this.#addTimes(row);
    if (isPageRow(row)) this.#addPage(place, title);
    else this.#addBlock(row, text);
  }

  #addTimes({ "create-time": created, "edit-time": edited }: RoamCsvRow): void {
    const { temporal, dataQuality } = this.#counts;
    this.#created.add(created);
    this.#edited.add(edited);
    // Cuts the day and time off an ISO text: "2021-02-01T00:00:00.000Z" has 24 characters, and
    // without the last 17 "2021-02" is left. Times without milliseconds would be cut in the wrong
    // place.
    if (created) countUp(temporal.createdByMonth, created.slice(0, -17));
    else temporal.missingCreateTimeCount += 1;
    // Rows without an edit time aren't compared. For the others, comparing texts is enough, as ISO
    // times of the same form sort by time.
    if (!edited) temporal.missingEditTimeCount += 1;
    else if (created && edited < created) dataQuality.editBeforeCreateCount += 1;
  }

  #addPage({ place }: RowPlace, title: string): void {
    const { pageStructure, dataQuality } = this.#counts;
    this.#counts.totalPages += 1;
    // The order of this list is that of `perPageTitleLengths`, so both lists in the result have
    // the same page at the same index.
    this.#pages.push(place);
    pageStructure.perPageTitleLengths.push(title.length);
    if (!title) dataQuality.emptyTitleCount += 1;
    // A page falls into exactly one of three groups, so their counts add up to `totalPages`. Daily
    // notes are tested first and so never count as namespaces.
    if (isRoamDailyNoteTitle(title)) pageStructure.dailyNoteCount += 1;
    else if (title.includes("/")) {
      pageStructure.namespacePageCount += 1;
      // Only the part before the first slash: "Work/Plans/May" counts for "Work".
      countUp(pageStructure.namespacePrefixes, title.slice(0, title.indexOf("/")));
    } else pageStructure.regularPageCount += 1;
  }

  #addBlock(row: RoamCsvRow, { wordCount }: RoamText): void {
    const { string = "", order } = row;
    const { contentStructure, blockMetadata } = this.#counts;
    this.#counts.totalBlocks += 1;
    contentStructure.perBlockContentLengths.push(string.length);
    contentStructure.totalContentChars += string.length;
    // Guarded by the string, so that a block without one adds no words, whatever `text` holds.
    contentStructure.totalWordCount += string ? wordCount : 0;
    countUp(contentStructure.contentLengthBuckets, getSizeBucket(string.length));
    if (!string) contentStructure.emptyContentCount += 1;
    // A missing or empty order counts as 0.
    const position = order ? Number(order) : 0;
    // An order that isn't a number gives NaN, and `Math.max` would then keep NaN for good.
    if (Number.isFinite(position)) this.#maxBlockOrder = Math.max(this.#maxBlockOrder, position);
    // The stored level wins. If it is missing, 0 or no number, the leading signs count: "## Plan"
    // gives 2, and a text without them 0.
    const level = Number(row[":block/heading"]) || (HEADING.exec(string)?.[1]?.length ?? 0);
    // An empty block is no heading, even with a stored level.
    if (!string || level === 0) return;
    blockMetadata.totalHeadingBlocks += 1;
    countUp(blockMetadata.headingDistribution, `h${level}`);
  }

  /**
   * `userNames` is taken out so that it ends up under `users` and not in `export`. The result
   * shares lists and tallies with this object, so a row added afterwards would alter parts of it.
   */
  summarize({ userNames = [], ...description }: RoamExportDescription & { readonly userNames?: string[] }) {
    const { totalRows, totalPages, totalBlocks, temporal, pageStructure } = this.#counts;
    const { contentStructure, contentFeatures, blockMetadata, dataQuality } = this.#counts;
    const { missingCreateTimeCount, missingEditTimeCount } = temporal;
    // Direct children only: in a page with one block that has two below it, the count is 1. Pages
    // without children also count as title-only, since none of their children has text.
    const children = this.#pages.map((place) => this.#outline.childrenOf(place));
    const perPageBlockCounts = children.map(({ count }) => count);
    const analysis: RoamSourceAnalysis = {
      version: 1,
      totalRows,
      totalPages,
      totalBlocks,
      export: description,
      temporal: {
        createdByYear: sumUpYears(temporal.createdByMonth),
        ...temporal,
        ...describeSpans(this.#created, this.#edited),
      },
      pageStructure: {
        ...pageStructure,
        totalPages,
        emptyPageCount: children.filter(({ count }) => count === 0).length,
        titleOnlyPageCount: children.filter(({ withTextCount }) => withTextCount === 0).length,
        titleLengthStats: computeDistributionStats(pageStructure.perPageTitleLengths),
        perPageBlockCounts,
        blocksPerPageStats: computeDistributionStats(perPageBlockCounts),
      },
      graphTopology: this.#references.summarize(),
      hierarchy: this.#outline.summarize(this.#maxBlockOrder),
      contentStructure: {
        ...contentStructure,
        contentLengthStats: computeDistributionStats(contentStructure.perBlockContentLengths),
      },
      contentFeatures,
      blockMetadata,
      users: { userCount: userNames.length, userNames },
      dataQuality: {
        ...dataQuality,
        missingCreateTimeCount,
        missingEditTimeCount,
        emptyContentCount: contentStructure.emptyContentCount,
        orphanBlockCount: this.#outline.countOrphans(),
      },
    };
    return analysis;
  }
}

function sumUpYears(months: Tally): Tally {
  const years: Tally = {};
  // Takes "-02" off "2021-02" and adds the whole count of the month, so {"2021-02": 2, "2021-03":
  // 1} becomes {"2021": 3}.
  for (const [month, count] of Object.entries(months)) countUp(years, month.slice(0, -3), count);
  return years;
}

/**
 * Also serves the merging of analyses, so that both write a missing time as null. The days are
 * those of creation; edits don't extend them.
 */
export function describeSpans(created: TimeSpan, edited: TimeSpan) {
  return {
    earliestCreated: created.earliest ?? null,
    latestCreated: created.latest ?? null,
    earliestEdited: edited.earliest ?? null,
    latestEdited: edited.latest ?? null,
    dateSpanDays: created.days,
  };
}

/**
 * A function, so that each analysis gets fresh lists and tallies. A shared constant would carry
 * the counts of one graph into the next.
 */
const startCounts = () => ({
  totalRows: 0,
  totalPages: 0,
  totalBlocks: 0,
  temporal: { createdByMonth: {} as Tally, missingCreateTimeCount: 0, missingEditTimeCount: 0 },
  pageStructure: {
    dailyNoteCount: 0,
    namespacePageCount: 0,
    regularPageCount: 0,
    perPageTitleLengths: [] as number[],
    namespacePrefixes: {} as Tally,
  },
  contentStructure: {
    perBlockContentLengths: [] as number[],
    emptyContentCount: 0,
    contentLengthBuckets: {} as Tally,
    totalContentChars: 0,
    totalWordCount: 0,
  },
  contentFeatures: {
    codeBlockCount: 0,
    imageCount: 0,
    youtubeEmbedCount: 0,
    pdfEmbedCount: 0,
    videoEmbedCount: 0,
    iframeEmbedCount: 0,
    queryCount: 0,
    todoCount: 0,
    doneCount: 0,
    attributeCount: 0,
    localAssetCount: 0,
    totalEmbedCount: 0,
  },
  blockMetadata: {
    headingDistribution: {} as Tally,
    totalHeadingBlocks: 0,
    openCount: 0,
    closedCount: 0,
    cloneCount: 0,
  },
  dataQuality: { missingUidCount: 0, emptyTitleCount: 0, editBeforeCreateCount: 0 },
});

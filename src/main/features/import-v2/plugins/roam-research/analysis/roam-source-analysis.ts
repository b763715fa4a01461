/*
 * The shape of an analysis, as `RoamAnalysis` makes it and `mergeRoamAnalyses` joins it. Beside
 * most statistics stands the raw list they come from, because merging needs it to work them out
 * again. A new field therefore needs a decision there: whether it can be added up or has to be
 * overridden.
 */
import type { DistributionStats } from "../../../shared/distribution-stats.ts";
import type { Tally } from "../../ai-conversations/tally.ts";

export interface RoamExportDescription {
  readonly format: string;
  readonly fileName: string;
  readonly fileSizeBytes: number;
  readonly graphName: string;
}

/** What a backup holds, in numbers: what was imported is later compared with it. */
export interface RoamSourceAnalysis {
  version: 1;
  totalRows: number;
  totalPages: number;
  totalBlocks: number;
  export: RoamExportDescription;
  temporal: {
    /** ISO texts. */
    earliestCreated: string | null;
    latestCreated: string | null;
    earliestEdited: string | null;
    latestEdited: string | null;
    /**
     * From the first creation to the last, without regard to edits.
     */
    dateSpanDays: number;
    /**
     * Summed from the months, so both tallies have the same total.
     */
    createdByYear: Tally;
    createdByMonth: Tally;
    missingCreateTimeCount: number;
    missingEditTimeCount: number;
  };
  pageStructure: {
    totalPages: number;
    dailyNoteCount: number;
    namespacePageCount: number;
    regularPageCount: number;
    /**
     * Pages without direct children.
     */
    emptyPageCount: number;
    /**
     * Includes the empty pages, so it is never below their count.
     */
    titleOnlyPageCount: number;
    titleLengthStats: DistributionStats;
    perPageTitleLengths: number[];
    blocksPerPageStats: DistributionStats;
    perPageBlockCounts: number[];
    /**
     * By the part of the title before its first slash.
     */
    namespacePrefixes: Tally;
  };
  graphTopology: {
    blockRefCount: number;
    pageRefCount: number;
    hashtagCount: number;
    /** Of the references that the database keeps beside the texts. */
    blockRefsAttributeCount: number;
    blocksWithBlockRefs: number;
    blocksWithPageRefs: number;
    blocksWithHashtags: number;
    /**
     * By the number of references in a text. Texts with none don't appear.
     */
    refsPerBlockDistribution: Tally;
    avgRefsPerRefBlock: number;
    maxRefsPerBlock: number;
    /** How many of the texts refer to anything. */
    graphDensityRatio: number;
  };
  hierarchy: {
    /**
     * By depth, for blocks only: those right below a page have 1.
     */
    depthDistribution: Tally;
    maxDepth: number;
    avgDepth: number;
    childrenPerParentStats: DistributionStats;
    /**
     * Only parents with children are listed, so there is no 0.
     */
    perParentChildCounts: number[];
    maxChildrenPerParent: number;
    maxBlockOrder: number;
  };
  contentStructure: {
    contentLengthStats: DistributionStats;
    perBlockContentLengths: number[];
    emptyContentCount: number;
    contentLengthBuckets: Tally;
    totalContentChars: number;
    totalWordCount: number;
  };
  contentFeatures: Record<RoamContentFeature, number>;
  blockMetadata: {
    /**
     * By "h" and the level, such as "h3".
     */
    headingDistribution: Tally;
    totalHeadingBlocks: number;
    openCount: number;
    closedCount: number;
    cloneCount: number;
  };
  users: { userCount: number; userNames: string[] };
  dataQuality: {
    missingCreateTimeCount: number;
    missingEditTimeCount: number;
    missingUidCount: number;
    emptyTitleCount: number;
    emptyContentCount: number;
    /**
     * Blocks that name a parent without a row of its own.
     */
    orphanBlockCount: number;
    editBeforeCreateCount: number;
  };
}

/**
 * The last one sums up the four embed counts, so adding all of them would count embeds twice.
 */
export type RoamContentFeature =
  | "codeBlockCount"
  | "imageCount"
  | "youtubeEmbedCount"
  | "pdfEmbedCount"
  | "videoEmbedCount"
  | "iframeEmbedCount"
  | "queryCount"
  | "todoCount"
  | "doneCount"
  | "attributeCount"
  | "localAssetCount"
  | "totalEmbedCount";

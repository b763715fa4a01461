/*
 * Gives the shape shared by the analysis of one document and that of a whole import, grouped into
 * sections by topic. mergeWordAnalyses returns the same shape and chooses by type and name how to
 * join two values: numbers add up unless their names begin with min or max, and lists are joined.
 * A new field therefore needs a name that fits its meaning, or a step of its own in the merge.
 */
import type { DistributionStats } from "../../../shared/distribution-stats.ts";

/**
 * Merged key by key, with a key that one side lacks counting as nothing there.
 */
type Counts = Readonly<Record<string, number>>;

/** What some Word documents hold, counted in the documents themselves. Reports read it. */
export interface WordSourceAnalysis {
  /**
   * Set again after a merge, which would otherwise add the versions up.
   */
  readonly version: 1;
  readonly totalDocuments: number;
  readonly totalParagraphs: number;
  readonly totalTables: number;
  readonly export: {
    readonly fileCount: number;
    readonly totalFileSizeBytes: number;
    /**
     * One entry for each file, in the order of the analyses.
     */
    readonly perFileSizeBytes: readonly number[];
    readonly minFileSizeBytes: number;
    readonly maxFileSizeBytes: number;
  };
  readonly temporal: {
    /**
     * Times as texts. The merge compares them as such, so they must keep one sortable form.
     */
    readonly earliestCreated?: string;
    readonly latestCreated?: string;
    readonly earliestModified?: string;
    readonly latestModified?: string;
    /**
     * Zero when either creation date is missing. After a merge it comes from the merged dates, not
     * from the sum of the spans.
     */
    readonly dateSpanDays: number;
    readonly documentsByYear: Counts;
    readonly documentsByMonth: Counts;
    readonly missingCreatedCount: number;
    readonly missingModifiedCount: number;
  };
  readonly documentStructure: {
    /**
     * Worked out again from perDocumentParagraphCounts after a merge, which is why the single
     * counts are kept.
     */
    readonly paragraphCountStats: DistributionStats;
    readonly perDocumentParagraphCounts: readonly number[];
    readonly paragraphCountDistribution: Counts;
    readonly totalHeadings: number;
    readonly headingsByLevel: Counts;
    /**
     * The deepest level of all documents after a merge, not a sum.
     */
    readonly maxHeadingDepth: number;
    readonly documentsWithHeadings: number;
    readonly documentsWithTables: number;
    readonly documentsWithLists: number;
    readonly documentsWithHyperlinks: number;
    readonly documentsWithMedia: number;
    readonly totalCharacterCount: number;
    readonly totalWordCount: number;
  };
  readonly formatting: {
    readonly paragraphsWithFormatting: number;
    readonly boldRunCount: number;
    readonly italicRunCount: number;
    readonly underlineRunCount: number;
    readonly strikethroughRunCount: number;
    readonly coloredRunCount: number;
    readonly highlightedRunCount: number;
    /**
     * The prefix makes the merge drop repeats, so a colour used in two documents is listed once.
     */
    readonly distinctFontColors: readonly string[];
    readonly distinctHighlightColors: readonly string[];
    readonly fontFamilyDistribution: Counts;
    /**
     * The keys are sizes in points, such as 10.5.
     */
    readonly fontSizeDistribution: Counts;
    readonly totalRunCount: number;
    readonly alignmentDistribution: Counts;
  };
  readonly tables: {
    readonly totalTables: number;
    readonly tablesWithHeaderRow: number;
    readonly rowCountStats: DistributionStats;
    /**
     * The source of rowCountStats, which cannot be merged from the statistics of two documents.
     */
    readonly perTableRowCounts: readonly number[];
    readonly columnCountStats: DistributionStats;
    readonly perTableColumnCounts: readonly number[];
    readonly cellsWithColSpan: number;
    readonly cellsWithRowSpan: number;
    readonly totalCells: number;
    readonly emptyCells: number;
  };
  readonly lists: {
    readonly totalListItems: number;
    /**
     * Adds up over documents, since the same id in two files means two lists: ids 10 and 2 in one
     * and 2 in another make 3.
     */
    readonly distinctListIds: number;
    readonly itemsByLevel: Counts;
    readonly maxNestingDepth: number;
    readonly documentsWithLists: number;
    /**
     * Keeps repeats from different documents, in step with distinctListIds.
     */
    readonly listIdValues: readonly string[];
  };
  readonly media: {
    readonly totalDrawings: number;
    /**
     * Counts the files in the package, including those that the text never shows.
     */
    readonly totalMediaFiles: number;
    readonly totalMediaBytes: number;
    readonly mediaByContentType: Counts;
    readonly mediaByExtension: Counts;
    readonly imageRelationshipCount: number;
    /** The files that the text shows as pictures, each once. */
    readonly pictureCount: number;
    /** The same for those in the form of old versions of Word, which are not imported. */
    readonly olderPictureCount: number;
    /** Spreadsheets, charts and the like. */
    readonly embeddedObjectCount: number;
    readonly documentsWithDrawings: number;
  };
  readonly hyperlinks: {
    readonly totalHyperlinks: number;
    /** The texts and pictures that lead somewhere, those in tables included. */
    readonly linkCount: number;
    readonly externalHyperlinkCount: number;
    readonly internalHyperlinkCount: number;
    readonly distinctDomains: readonly string[];
    readonly distinctUrlCount: number;
    readonly runsWithUrls: number;
    readonly documentsWithHyperlinks: number;
  };
  readonly styles: {
    /**
     * After a merge it is the number of keys in styleDistribution, so a style that two documents
     * share counts once.
     */
    readonly distinctStyleCount: number;
    readonly styleDistribution: Counts;
    readonly standardHeadingStyles: readonly string[];
    readonly customStyles: readonly string[];
    readonly unstyledParagraphCount: number;
    readonly documentsWithCustomStyles: number;
  };
  readonly dataQuality: {
    /** The documents that could not be read. */
    readonly parseErrorCount: number;
    readonly emptyMetadataCount: number;
    readonly emptyTitleCount: number;
    readonly emptyAuthorCount: number;
    readonly emptyDocumentCount: number;
    readonly skippedEmptyParagraphCount: number;
    readonly wordCountMismatchCount: number;
    /**
     * The sum of the word counts that the files state about themselves; parsedWordCount is the one
     * to hold against it.
     */
    readonly appXmlWordCount?: number;
    readonly parsedWordCount: number;
    /**
     * A merged analysis keeps the first one found, as names cannot be added up.
     */
    readonly creatorApplication?: string;
  };
}

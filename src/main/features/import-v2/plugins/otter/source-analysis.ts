import type { DistributionStats } from "../../shared/distribution-stats.ts";

export type Tally = Record<string, number>;

/** What a folder of transcripts holds, whatever blocks the import makes of it. */
export interface OtterSourceAnalysis {
  readonly version: 1;
  readonly totalTranscripts: number;
  readonly totalSegments: number;
  readonly export: {
    readonly fileCount: number;
    readonly totalFileSizeBytes: number;
    readonly filesWithOtterFooter: number;
    readonly filesWithSummary: number;
    readonly filesWithActionItems: number;
    readonly filesWithKeyPoints: number;
  };
  readonly temporal: {
    /** "YYYY-MM-DD", as the names of files tell. */
    readonly earliestDate?: string;
    readonly latestDate?: string;
    readonly dateSpanDays: number;
    readonly transcriptsByYear: Tally;
    readonly transcriptsByMonth: Tally;
    readonly missingDateCount: number;
  };
  readonly transcriptionStructure: {
    readonly segmentCountStats: DistributionStats;
    readonly perTranscriptSegmentCounts: readonly number[];
    readonly sizeDistribution: Tally;
    readonly durationStats: DistributionStats;
    /** Up to the beginning of the last segment, in seconds. */
    readonly perTranscriptDurations: readonly number[];
    readonly totalDurationSeconds: number;
    readonly fileSizeStats: DistributionStats;
    readonly perTranscriptFileSizes: readonly number[];
    readonly totalWordCount: number;
  };
  readonly speakers: {
    readonly uniqueSpeakerCount: number;
    readonly segmentsBySpeaker: Tally;
    readonly wordsBySpeaker: Tally;
    readonly namedSpeakerSegments: number;
    readonly unknownSpeakerSegments: number;
    readonly genericSpeakerSegments: number;
    readonly speakersPerTranscriptStats: DistributionStats;
    readonly perTranscriptSpeakerCounts: readonly number[];
    readonly allSpeakerLabels: readonly string[];
  };
  readonly content: {
    readonly wordsPerSegmentStats: DistributionStats;
    readonly perSegmentWordCounts: readonly number[];
    readonly charsPerSegmentStats: DistributionStats;
    readonly perSegmentCharCounts: readonly number[];
    readonly segmentSizeDistribution: Tally;
    readonly totalWordCount: number;
    readonly totalCharCount: number;
    readonly urlCount: number;
  };
  readonly timestampQuality: {
    readonly timestampFormat: string;
    readonly hasSubSecondPrecision: boolean;
    readonly simultaneousGapCount: number;
    readonly shortGapCount: number;
    readonly mediumGapCount: number;
    readonly longGapCount: number;
    readonly timestampOverlapCount: number;
    readonly gapDurationStats: DistributionStats;
    /** Seconds from each segment to the next one. */
    readonly perGapDurations: readonly number[];
    readonly missingTimestampCount: number;
  };
  readonly speakerDynamics: {
    readonly totalTransitions: number;
    readonly selfFollowCount: number;
    /** By "one speaker -> the next". */
    readonly transitionPairs: Tally;
    readonly avgSegmentsPerTurn: number;
    readonly turnDurationStats: DistributionStats;
    /** A turn is all that one speaker says until another one does. */
    readonly perTurnDurations: readonly number[];
  };
  readonly dataQuality: {
    readonly emptySegmentCount: number;
    readonly unknownSpeakerCount: number;
    readonly genericSpeakerCount: number;
    readonly emptyTranscriptCount: number;
    readonly singleSegmentTranscriptCount: number;
    readonly missingFooterCount: number;
    readonly timestampOrderViolations: number;
    readonly totalLineCount: number;
  };
}

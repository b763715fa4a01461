import type { PlainRecord } from "../../../../../../shared/values.ts";
import { defineNativeEvaluator } from "../define-native-evaluator.ts";
import { readDottedPath } from "../source-counts.ts";
import { category, evaluatorOf } from "./category.ts";
import { type CountRule, countSound, countsOf, firstOf } from "./count-rules.ts";
import { warnOf } from "./warn-of.ts";

const SEGMENTS = firstOf("totalSegments", "transcriptionStructure.segmentCount");
const COUNTED_TIMESTAMPS = firstOf("timestampQuality.timestampedSegmentCount", "timestamps.totalCount");

const TIMESTAMPS: CountRule = {
  sourcePaths: ["totalSegments", "timestampQuality.missingTimestampCount"],
  sourceCount: (analysis) =>
    COUNTED_TIMESTAMPS.sourceCount(analysis) ??
    countSound(SEGMENTS.sourceCount(analysis), countsOf(analysis)("timestampQuality.missingTimestampCount")),
};

export const OTTER_EVALUATOR = defineNativeEvaluator({
  ...evaluatorOf("otter"),
  summary: "Compares transcripts with those in the vault.",
  sourceInventoryUnavailableCode: "OTTER_SOURCE_INVENTORY_UNAVAILABLE",
  sourceInventoryUnavailableMessage:
    "The Otter evaluator needs source counts for transcripts, segments, speakers, and timestamps.",
  categories: [
    category(
      "transcripts",
      "Transcripts",
      "text files",
      firstOf("totalTranscripts", "transcripts.totalCount"),
      "transcripts",
    ),
    category("segments", "Segments", "turns of speakers", SEGMENTS, "segments"),
    category("speakers", "Speakers", "names", firstOf("speakers.uniqueSpeakerCount"), "speakers"),
    category("timestamps", "Timestamps", "times of turns", TIMESTAMPS, "timestamps"),
  ],
  caveats: (analysis) => {
    const count = countsOf(analysis);
    return warnOf(
      "OTTER_SOURCE_QUALITY_WARNINGS",
      "The Otter source analysis reported empty segments, unknown speakers, missing timestamps, or timestamp ordering issues.",
      {
        emptySegments: count("dataQuality.emptySegmentCount"),
        unknownSpeakers: count("dataQuality.unknownSpeakerCount"),
        missingTimestamps: count("timestampQuality.missingTimestampCount"),
        timestampOverlaps: count("timestampQuality.timestampOverlapCount"),
        orderingViolations: count("dataQuality.timestampOrderViolations"),
      },
    );
  },
});

export const OTTER_DOCX_EVALUATOR = defineNativeEvaluator({
  ...evaluatorOf("otter-docx"),
  summary: "Compares transcripts and the files beside them with those in the vault.",
  sourceInventoryUnavailableCode: "OTTER_DOCX_SOURCE_INVENTORY_UNAVAILABLE",
  sourceInventoryUnavailableMessage:
    "The Otter DOCX evaluator needs source counts for recordings, paragraphs, speakers, timestamps, and sidecars.",
  categories: [
    category(
      "recordings",
      "Recordings",
      "documents",
      firstOf("discoveredRecordings", "recordingsProcessed"),
      "transcripts",
    ),
    category(
      "paragraphs",
      "Transcript Paragraphs",
      "paragraphs",
      firstOf("paragraphsProcessed", "transcript.paragraphCount"),
      "segments",
    ),
    category(
      "speakers",
      "Speakers",
      "names",
      firstOf("speakersProcessed", "speakers.uniqueSpeakerCount"),
      "speakers",
    ),
    category(
      "timestamps",
      "Timestamps",
      "times of paragraphs",
      firstOf("timestampsProcessed", "timestamps.totalCount"),
      "timestamps",
    ),
    category(
      "sidecars",
      "Sidecars",
      "files beside the transcript",
      firstOf("sidecarsProcessed"),
      "resourceLike",
    ),
  ],
  caveats: (analysis) => {
    const count = countsOf(analysis);
    return warnOf(
      "OTTER_DOCX_SOURCE_QUALITY_WARNINGS",
      "The Otter DOCX importer reported skipped files, transform errors, or recordings that were discovered but not processed.",
      {
        errorsEncountered: count("errorsEncountered"),
        skippedFiles: countEntries(analysis, "skippedFiles"),
        recordingsSkipped: Math.max(
          0,
          count("discoveredRecordings") - count("recordingsProcessed", "discoveredRecordings"),
        ),
      },
    );
  },
});

function countEntries(analysis: PlainRecord, path: string): number {
  const list = readDottedPath(analysis, path);
  return Array.isArray(list) ? list.length : 0;
}

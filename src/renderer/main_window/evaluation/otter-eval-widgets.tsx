/*
 * Describes an Otter import to SourceReport, which compares the transcripts counted with the
 * Conversation blocks that came of them.
 */
import { SourceReport } from "./source-report.tsx";

/** Transcripts of Otter. */
export default function OtterEvalWidgets() {
  // No `flaws` are given: passages out of order and empty transcripts are listed among the facts.
  // The duration carries its unit, as it is no plain count.
  return (
    <SourceReport
      total="totalTranscripts"
      arrived="blocksByEntityType.Conversation"
      span={["temporal.earliestDate", "temporal.latestDate"]}
      growth={["Transcripts", "temporal.transcriptsByMonth"]}
      facts={[
        ["Length", "transcriptionStructure.totalDurationSeconds", "seconds"],
        ["Words", "transcriptionStructure.totalWordCount"],
        ["Speakers", "speakers.uniqueSpeakerCount"],
        ["Passages without a known speaker", "speakers.unknownSpeakerSegments"],
        ["Passages out of order", "dataQuality.timestampOrderViolations"],
        ["Empty transcripts", "dataQuality.emptyTranscriptCount"],
      ]}
      rankings={[["Who spoke most, in words", "speakers.wordsBySpeaker"]]}
    />
  );
}

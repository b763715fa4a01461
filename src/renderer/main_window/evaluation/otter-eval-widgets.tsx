import { SourceReport } from "./source-report.tsx";

/** Transcripts of Otter. */
export default function OtterEvalWidgets() {
  return (
    <SourceReport
      total="totalTranscripts"
      arriveAs="Conversation"
      flaws={[
        ["dataQuality.emptyTranscriptCount", "transcript has no text", "transcripts have no text"],
        ["dataQuality.timestampOrderViolations", "passage is out of order", "passages are out of order"],
      ]}
      span={["temporal.earliestDate", "temporal.latestDate"]}
      growth={["Transcripts", "temporal.transcriptsByMonth"]}
      facts={[
        ["Length", "transcriptionStructure.totalDurationSeconds", "seconds"],
        ["Words", "transcriptionStructure.totalWordCount"],
        ["Speakers", "speakers.uniqueSpeakerCount"],
        ["Passages without a known speaker", "speakers.unknownSpeakerSegments"],
      ]}
      rankings={[["Who spoke most, in words", "speakers.wordsBySpeaker"]]}
    />
  );
}

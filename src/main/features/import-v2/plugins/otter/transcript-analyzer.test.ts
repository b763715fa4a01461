/*
 * Runs small handwritten transcripts through the real parser into one analyzer and compares parts
 * of the finished analysis. The first test packs named, generic and unknown speakers and several
 * kinds of gaps into one file; the second uses three files to show what is summed and what is
 * listed per transcript. Fields that toMatchObject isn't given are not checked.
 */
import { expect, it } from "vitest";
import { parseTranscript } from "./parse-transcript.ts";
import { TranscriptAnalyzer } from "./transcript-analyzer.ts";

/**
 * Needs at least one file, as finish gives undefined without any. These texts are ASCII, so their
 * length equals their size in bytes.
 */
function analyze(files: Readonly<Record<string, string>>) {
  const analyzer = new TranscriptAnalyzer();
  for (const [fileName, text] of Object.entries(files)) {
    analyzer.add(parseTranscript(text, { fileName, fileSizeBytes: text.length }));
  }
  return analyzer.finish()!;
}

/**
 * Gives each speaker line two words to say, so Ann's three segments below make 6 words.
 */
const turns = (...lines: readonly string[]) => lines.map((line) => `${line}\nWords here\n`).join("\n");

// The times are 0, 5, 40, 40 and 30 seconds. Ann's first turn lasts 40 - 0, and five segments in
// four turns average 1.25.
it("describes who speaks and in what time", () => {
  const text = turns("Ann  0:00", "Ann  0:05", "Speaker 1  0:40", "Ann  0:40", "Unknown Speaker  0:30");
  const { speakers, speakerDynamics, timestampQuality, dataQuality } = analyze({ "a.txt": text });
  expect(speakers).toMatchObject({
    uniqueSpeakerCount: 3,
    namedSpeakerSegments: 3,
    unknownSpeakerSegments: 1,
    genericSpeakerSegments: 1,
    wordsBySpeaker: { Ann: 6, "Speaker 1": 2, "Unknown Speaker": 2 },
  });
  expect(speakerDynamics).toMatchObject({
    totalTransitions: 3,
    selfFollowCount: 1,
    avgSegmentsPerTurn: 1.25,
    transitionPairs: { "Ann -> Speaker 1": 1, "Speaker 1 -> Ann": 1, "Ann -> Unknown Speaker": 1 },
    perTurnDurations: [40, 0, -10, 0],
  });
  expect(timestampQuality).toMatchObject({
    simultaneousGapCount: 1,
    shortGapCount: 1,
    longGapCount: 1,
    timestampOverlapCount: 1,
    perGapDurations: [5, 35, 0, -10],
  });
  expect(dataQuality).toMatchObject({ timestampOrderViolations: 1, missingFooterCount: 1 });
});

// Only the second file has two segments, at 3600 and 3601 seconds, hence the single gap of 1: none
// is measured between files.
it("describes several transcripts together", () => {
  const analysis = analyze({
    "2023-01-01 a.txt": turns("Ann  0:10"),
    "2024-01-01 b.txt": turns("__proto__  1:00:00", "Ann  1:00:01"),
    "c.txt": "nobody speaks",
  });
  expect(analysis).toMatchObject({
    totalTranscripts: 3,
    totalSegments: 3,
    temporal: {
      earliestDate: "2023-01-01",
      latestDate: "2024-01-01",
      dateSpanDays: 365,
      missingDateCount: 1,
      transcriptsByMonth: { "2023-01": 1, "2024-01": 1 },
    },
    transcriptionStructure: {
      perTranscriptDurations: [10, 3601, 0],
      sizeDistribution: { "0": 1, "1-10": 2 },
    },
    speakers: { allSpeakerLabels: ["Ann", "__proto__"], perTranscriptSpeakerCounts: [1, 2, 0] },
    timestampQuality: { timestampFormat: "M:SS/H:MM:SS/M:SS", perGapDurations: [1] },
    dataQuality: { emptyTranscriptCount: 1, singleSegmentTranscriptCount: 1 },
  });
});

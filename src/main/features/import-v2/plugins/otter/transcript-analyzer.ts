/*
 * Gathers statistics from transcripts one at a time and joins them into a single analysis. Each
 * parsed transcript goes through add, which hands it to a set of independent collectors; they keep
 * numbers, dates and speaker labels, but not the texts. After the last transcript, finish asks
 * each collector for its section. The lists in the result follow the order in which transcripts
 * were added, and several of them are the collectors' own arrays, so adding more afterwards would
 * change a result already handed out.
 */
import { messageOf } from "../../../../libs/message-of.ts";
import type { PluginContext } from "../../framework/plugin-context.ts";
import { computeDistributionStats } from "../../shared/distribution-stats.ts";
import { getSizeBucket } from "../../shared/vocabulary/size-bucket.ts";
import {
  OTTER_FOOTER_URL,
  type OtterTranscriptSegment,
  type ParsedOtterTranscript,
  parseTranscript,
  type TranscriptFileFacts,
} from "./parse-transcript.ts";
import type { OtterSourceAnalysis, Tally } from "./source-analysis.ts";

/** Speakers may bear names that every object has, too. */
type Counts = Map<string, number>;
type Segments = readonly OtterTranscriptSegment[];

/**
 * The match runs to the next whitespace, so punctuation right behind an address counts as part of
 * it.
 */
const URL_PATTERN = /https?:\/\/\S+/g;
const DAY_MS = 86_400_000;
/**
 * Both limits belong to the lower group: a gap of exactly 5 seconds is short, one of exactly 30 is
 * medium.
 */
const SHORT_GAP_SECONDS = 5;
const MEDIUM_GAP_SECONDS = 30;

/**
 * Needs a word boundary: "Unknown Speaker" fits, "Unknowns" doesn't.
 */
const isUnknownSpeaker = (speaker: string): boolean => /^unknown\b/i.test(speaker);
/**
 * Fits "Speaker", "Speaker 1", "speaker2" and also "Unknown Speaker 3", so it overlaps with
 * isUnknownSpeaker. "Speaker Jones" doesn't fit, as only digits may follow.
 */
const isGenericSpeaker = (speaker: string): boolean => /^(?:unknown )?speaker(?: ?\d+)?$/i.test(speaker);

/** Describes transcripts one after the other: a folder may hold more than fit into memory. */
export class TranscriptAnalyzer {
  /**
   * Handed out by finish as it is, so its keys are those of the analysis.
   */
  readonly #export = {
    fileCount: 0,
    totalFileSizeBytes: 0,
    filesWithOtterFooter: 0,
    filesWithSummary: 0,
    filesWithActionItems: 0,
    filesWithKeyPoints: 0,
  };
  /**
   * The collector classes stand further down in this module. That works because these fields are
   * set up when an analyzer is constructed, after the whole module has been evaluated.
   */
  readonly #temporal = new TemporalCollector();
  readonly #structure = new StructureCollector();
  readonly #speakers = new SpeakerCollector();
  readonly #content = new ContentCollector();
  readonly #timestamps = new TimestampCollector();
  readonly #dynamics = new DynamicsCollector();
  readonly #quality = {
    emptySegmentCount: 0,
    unknownSpeakerCount: 0,
    genericSpeakerCount: 0,
    emptyTranscriptCount: 0,
    singleSegmentTranscriptCount: 0,
    missingFooterCount: 0,
    timestampOrderViolations: 0,
    totalLineCount: 0,
  };

  /** What can't be described is imported all the same. */
  addText(text: string, file: TranscriptFileFacts, logger: PluginContext["logger"]): void {
    try {
      // Parsing ends before anything is counted, so a text that can't be parsed leaves the numbers
      // untouched and isn't part of fileCount.
      this.add(parseTranscript(text, file));
    } catch (error) {
      logger.warn("Otter source analysis failed (non-fatal)", { error: messageOf(error) });
    }
  }

  /**
   * An empty transcript goes through every step as well: it counts as a file, and the lists per
   * transcript get a 0 for it, which keeps their positions in line with each other.
   */
  add(transcript: ParsedOtterTranscript): void {
    this.#countFile(transcript);
    this.#temporal.add(transcript);
    this.#structure.add(transcript);
    this.#speakers.add(transcript.segments);
    this.#content.add(transcript.segments);
    this.#timestamps.add(transcript.segments);
    this.#dynamics.add(transcript.segments);
    this.#judge(transcript);
  }

  /** Nothing when there was no transcript. */
  finish(): OtterSourceAnalysis | undefined {
    if (this.#export.fileCount === 0) return undefined;
    // Taken out first because its word counts hold one entry per segment, empty ones included;
    // their number is the total of segments.
    const content = this.#content.finish();
    return {
      version: 1,
      totalTranscripts: this.#export.fileCount,
      totalSegments: content.perSegmentWordCounts.length,
      export: this.#export,
      temporal: this.#temporal.finish(),
      transcriptionStructure: this.#structure.finish(),
      speakers: this.#speakers.finish(),
      content,
      timestampQuality: this.#timestamps.finish(),
      speakerDynamics: this.#dynamics.finish(),
      dataQuality: this.#quality,
    };
  }

  #countFile(transcript: ParsedOtterTranscript): void {
    const counts = this.#export;
    counts.fileCount += 1;
    counts.totalFileSizeBytes += transcript.fileSizeBytes;
    // Number turns true into 1 and false into 0.
    counts.filesWithOtterFooter += Number(transcript.hasOtterFooter);
    counts.filesWithSummary += Number(transcript.hasSummarySection);
    counts.filesWithActionItems += Number(transcript.hasActionItems);
    counts.filesWithKeyPoints += Number(transcript.hasKeyPoints);
  }

  #judge({ segments, hasOtterFooter, totalLineCount }: ParsedOtterTranscript): void {
    const counts = this.#quality;
    counts.emptyTranscriptCount += Number(segments.length === 0);
    counts.singleSegmentTranscriptCount += Number(segments.length === 1);
    counts.missingFooterCount += Number(!hasOtterFooter);
    counts.totalLineCount += totalLineCount;
    // Both patterns are tested for each segment, so "Unknown Speaker" adds to both counts here,
    // while SpeakerCollector puts it into one group only.
    for (const { speaker, wordCount } of segments) {
      counts.emptySegmentCount += Number(wordCount === 0);
      counts.unknownSpeakerCount += Number(isUnknownSpeaker(speaker));
      counts.genericSpeakerCount += Number(isGenericSpeaker(speaker));
    }
    // A negative gap means that a segment starts before the one above it. Equal times are no
    // violation.
    counts.timestampOrderViolations += gapsIn(segments).filter((gap) => gap < 0).length;
  }
}

class TemporalCollector {
  #earliest: string | undefined;
  #latest: string | undefined;
  #missing = 0;
  readonly #years: Counts = new Map();
  readonly #months: Counts = new Map();

  add({ fileDate: date }: ParsedOtterTranscript): void {
    if (date === undefined) {
      this.#missing += 1;
      return;
    }
    // Comparing strings finds the earlier date only because year, month and day come in that order
    // with fixed widths, as in "2023-01-01".
    if (this.#earliest === undefined || date < this.#earliest) this.#earliest = date;
    if (this.#latest === undefined || date > this.#latest) this.#latest = date;
    // The placeholders are there for their lengths: "2023-01-01" is cut to "2023", and below to
    // "2023-01".
    countUp(this.#years, date.slice(0, "YYYY".length));
    countUp(this.#months, date.slice(0, "YYYY-MM".length));
  }

  finish(): OtterSourceAnalysis["temporal"] {
    const earliestDate = this.#earliest;
    const latestDate = this.#latest;
    // Both are set by the same first date, so they are present or absent together. Without them
    // the two keys are left out and the span is 0; from 2023-01-01 to 2024-01-01 it is 365.
    const isDated = earliestDate !== undefined && latestDate !== undefined;
    return {
      ...(isDated && { earliestDate, latestDate }),
      dateSpanDays: isDated ? Math.round((Date.parse(latestDate) - Date.parse(earliestDate)) / DAY_MS) : 0,
      transcriptsByYear: toTally(this.#years),
      transcriptsByMonth: toTally(this.#months),
      missingDateCount: this.#missing,
    };
  }
}

class StructureCollector {
  readonly #segmentCounts: number[] = [];
  readonly #durations: number[] = [];
  readonly #fileSizes: number[] = [];
  #words = 0;

  add({ segments, fileSizeBytes }: ParsedOtterTranscript): void {
    this.#segmentCounts.push(segments.length);
    // The start of the last segment stands for the duration, since the time at which its speech
    // ends isn't used. A last segment at 1:00:01 gives 3601, no segments give 0.
    this.#durations.push(segments.at(-1)?.timestampSeconds ?? 0);
    this.#fileSizes.push(fileSizeBytes);
    this.#words += sum(segments.map(({ wordCount }) => wordCount));
  }

  finish(): OtterSourceAnalysis["transcriptionStructure"] {
    return {
      segmentCountStats: computeDistributionStats(this.#segmentCounts),
      perTranscriptSegmentCounts: this.#segmentCounts,
      sizeDistribution: bucketsOf(this.#segmentCounts),
      durationStats: computeDistributionStats(this.#durations),
      perTranscriptDurations: this.#durations,
      totalDurationSeconds: sum(this.#durations),
      fileSizeStats: computeDistributionStats(this.#fileSizes),
      perTranscriptFileSizes: this.#fileSizes,
      totalWordCount: this.#words,
    };
  }
}

class SpeakerCollector {
  readonly #segments: Counts = new Map();
  readonly #words: Counts = new Map();
  readonly #perTranscript: number[] = [];
  #named = 0;
  #unknown = 0;
  #generic = 0;

  add(segments: Segments): void {
    for (const { speaker, wordCount } of segments) {
      countUp(this.#segments, speaker);
      // A speaker whose segments are all empty still gets an entry, with 0 words.
      countUp(this.#words, speaker, wordCount);
      // The order matters: "Unknown Speaker" fits both patterns and must count as unknown. Each
      // segment lands in exactly one of the three groups, so they add up to the number of
      // segments.
      if (isUnknownSpeaker(speaker)) this.#unknown += 1;
      else if (isGenericSpeaker(speaker)) this.#generic += 1;
      else this.#named += 1;
    }
    // Counts labels within this transcript alone; the maps above run over all of them.
    this.#perTranscript.push(new Set(segments.map(({ speaker }) => speaker)).size);
  }

  finish(): OtterSourceAnalysis["speakers"] {
    return {
      uniqueSpeakerCount: this.#segments.size,
      segmentsBySpeaker: toTally(this.#segments),
      wordsBySpeaker: toTally(this.#words),
      namedSpeakerSegments: this.#named,
      unknownSpeakerSegments: this.#unknown,
      genericSpeakerSegments: this.#generic,
      speakersPerTranscriptStats: computeDistributionStats(this.#perTranscript),
      perTranscriptSpeakerCounts: this.#perTranscript,
      allSpeakerLabels: [...this.#segments.keys()].sort(),
    };
  }
}

class ContentCollector {
  readonly #words: number[] = [];
  readonly #characters: number[] = [];
  #urls = 0;

  add(segments: Segments): void {
    for (const { text, wordCount, charCount } of segments) {
      this.#words.push(wordCount);
      this.#characters.push(charCount);
      // With the global flag, match gives every hit, or null when there is none.
      const urls = text.match(URL_PATTERN) ?? [];
      // The address from the export's own footer isn't something that was said.
      this.#urls += urls.filter((url) => url !== OTTER_FOOTER_URL).length;
    }
  }

  finish(): OtterSourceAnalysis["content"] {
    return {
      wordsPerSegmentStats: computeDistributionStats(this.#words),
      perSegmentWordCounts: this.#words,
      charsPerSegmentStats: computeDistributionStats(this.#characters),
      perSegmentCharCounts: this.#characters,
      segmentSizeDistribution: bucketsOf(this.#words),
      totalWordCount: sum(this.#words),
      totalCharCount: sum(this.#characters),
      urlCount: this.#urls,
    };
  }
}

class TimestampCollector {
  /** Joined from that of each transcript, unless all of them write times in the same way. */
  #format = "";
  #hasFractions = false;
  readonly #gaps: number[] = [];

  add(segments: Segments): void {
    // One time with three parts, such as 1:00:00, makes the whole transcript long. Without
    // segments it counts as "M:SS".
    const isLong = segments.some(({ timestampRaw }) => timestampRaw.split(":").length === 3);
    const format = isLong ? "H:MM:SS" : "M:SS";
    // The first format is taken without a slash. Adding M:SS, H:MM:SS and M:SS in turn gives
    // "M:SS/H:MM:SS/M:SS".
    if (this.#format !== format) this.#format += `${this.#format && "/"}${format}`;
    this.#hasFractions ||= segments.some(({ timestampRaw }) => timestampRaw.includes("."));
    // Pushed one by one, as spreading a very long list into a single call can exceed the engine's
    // limit on arguments.
    for (const gap of gapsIn(segments)) this.#gaps.push(gap);
  }

  finish(): OtterSourceAnalysis["timestampQuality"] {
    // The five conditions below don't overlap: below 0, exactly 0, up to 5, up to 30, and above.
    // Each gap is counted once.
    const count = (isCounted: (gap: number) => boolean) => this.#gaps.filter(isCounted).length;
    return {
      timestampFormat: this.#format,
      hasSubSecondPrecision: this.#hasFractions,
      simultaneousGapCount: count((gap) => gap === 0),
      shortGapCount: count((gap) => gap > 0 && gap <= SHORT_GAP_SECONDS),
      mediumGapCount: count((gap) => gap > SHORT_GAP_SECONDS && gap <= MEDIUM_GAP_SECONDS),
      longGapCount: count((gap) => gap > MEDIUM_GAP_SECONDS),
      timestampOverlapCount: count((gap) => gap < 0),
      gapDurationStats: computeDistributionStats(this.#gaps),
      perGapDurations: this.#gaps,
      missingTimestampCount: 0,
    };
  }
}

class DynamicsCollector {
  #transitions = 0;
  #selfFollows = 0;
  readonly #pairs: Counts = new Map();
  readonly #turnDurations: number[] = [];

  add(segments: Segments): void {
    // Starts afresh with each transcript, so no transition leads from one file into the next. An
    // empty one adds no turn.
    let [previous] = segments;
    if (!previous) return;
    let turnStart = previous.timestampSeconds;
    for (const segment of segments.slice(1)) {
      if (segment.speaker === previous.speaker) {
        this.#selfFollows += 1;
      } else {
        this.#transitions += 1;
        countUp(this.#pairs, `${previous.speaker} -> ${segment.speaker}`);
        // A turn lasts until the next speaker starts, pauses included. It can be negative when
        // times run backwards: from 0:40 to 0:30 gives -10.
        this.#turnDurations.push(segment.timestampSeconds - turnStart);
        turnStart = segment.timestampSeconds;
      }
      previous = segment;
    }
    // Closes the last turn, which no other speaker ends. It reaches only to the start of its last
    // segment, so a turn of one segment gives 0.
    this.#turnDurations.push(previous.timestampSeconds - turnStart);
  }

  finish(): OtterSourceAnalysis["speakerDynamics"] {
    // Every segment either opens a turn or follows its own speaker, so turns plus self-follows is
    // the number of segments. With none, the average stays 0 instead of becoming NaN.
    const turns = this.#turnDurations.length;
    return {
      totalTransitions: this.#transitions,
      selfFollowCount: this.#selfFollows,
      transitionPairs: toTally(this.#pairs),
      avgSegmentsPerTurn: turns && Math.round(((turns + this.#selfFollows) / turns) * 100) / 100,
      turnDurationStats: computeDistributionStats(this.#turnDurations),
      perTurnDurations: this.#turnDurations,
    };
  }
}

/** Seconds from each segment to the next one. */
function gapsIn(segments: Segments): number[] {
  // The index counts from the shortened list, so it points at the predecessor in the full one.
  // Times 0, 5, 40, 40, 30 give 5, 35, 0, -10; fewer than two segments give an empty list.
  return segments
    .slice(1)
    .map(({ timestampSeconds }, index) => timestampSeconds - segments[index]!.timestampSeconds);
}

/**
 * Groups without a member don't appear. Segment counts 1, 2 and 0 give "1-10": 2 and "0": 1.
 */
function bucketsOf(counts: readonly number[]): Tally {
  const buckets: Counts = new Map();
  for (const count of counts) countUp(buckets, getSizeBucket(count));
  return toTally(buckets);
}

function countUp(counts: Counts, key: string, by = 1): void {
  counts.set(key, (counts.get(key) ?? 0) + by);
}

/**
 * Object.fromEntries defines own properties, so a speaker called "__proto__" becomes an ordinary
 * key. Assigning it with brackets would set the prototype instead and lose the count.
 */
const toTally = (counts: Counts): Tally => Object.fromEntries(counts);

const sum = (numbers: readonly number[]): number => numbers.reduce((total, each) => total + each, 0);

import { countWords } from "../../../../libs/count-words.ts";

export interface TranscriptFileFacts {
  readonly fileName: string;
  readonly fileSizeBytes: number;
}

/** One turn of a speaker. */
export interface OtterTranscriptSegment {
  readonly speaker: string;
  /** As it is written: "M:SS" or "H:MM:SS", which may have a fraction. */
  readonly timestampRaw: string;
  /** Since the recording began. */
  readonly timestampSeconds: number;
  readonly text: string;
  readonly wordCount: number;
  readonly charCount: number;
  readonly lineCount: number;
}

export interface ParsedOtterTranscript extends TranscriptFileFacts {
  /** "YYYY-MM-DD". */
  readonly fileDate: string | undefined;
  readonly fileTitle: string | undefined;
  readonly segments: readonly OtterTranscriptSegment[];
  readonly hasOtterFooter: boolean;
  readonly hasSummarySection: boolean;
  readonly hasActionItems: boolean;
  readonly hasKeyPoints: boolean;
  readonly totalLineCount: number;
}

export interface SpeakerLine {
  /** Empty where the export names nobody. */
  readonly speaker: string;
  readonly timestampRaw: string;
}

export const OTTER_FOOTER_URL = "https://otter.ai";
export const OTTER_FOOTER = `Transcribed by ${OTTER_FOOTER_URL}`;

const SUMMARY_PATTERN = /^(?:summary|overview)(?: keywords)?:?$/i;
const ACTION_ITEMS_PATTERN = /^action items:?$/i;
const KEY_POINTS_PATTERN = /^(?:key (?:points|takeaways)|takeaways|outline):?$/i;

/** In scripts that have capital letters, names begin with them. A sentence that ends in a time has other words, too. */
const NAME = String.raw`[\p{Lu}\p{Lt}\p{Lo}\p{N}(][^\s?!:]{0,40}`;
const NAMES = String.raw`${NAME}(?:\s(?:\p{Ll}{1,3}\s)?${NAME}){0,5}`;
const CLOCK = String.raw`\d{1,3}:\d{2}(?::\d{2})?(?:\.\d+)?`;
/** What stands before a wide gap is a name, whatever it looks like. */
const SPEAKER_LINE_PATTERN = new RegExp(
  String.raw`^(?:(\S.{0,99}?(?=\s{2}|\t)|${NAMES})\s+)?(${CLOCK})$`,
  "u",
);

/** Paragraphs may be of any length, which the pattern would look through again and again. */
const LONGEST_SPEAKER_LINE = 300;

const SPEAKER_LABEL_PATTERN = new RegExp(`^${NAMES}$`, "u");
/** Names are neither lists, nor sentences, nor rows of a table. */
const NO_LABEL = /[,;•。！？\t\n]|\.$/;

const FILE_DATE = /(?<!\d)((?:19|20)\d{2})([-_.]?)(\d{2})\2(\d{2})(?!\d)/;
const FILE_ENDINGS = /(?:[\s_.-]*otter[_.]ai)?\.(?:txt|docx)$/i;

/** Who speaks from here on, and when; nothing for any other line. */
export function readSpeakerLine(line: string): SpeakerLine | undefined {
  const text = line.trim();
  if (text.length > LONGEST_SPEAKER_LINE) return undefined;
  const [, speaker = "", timestampRaw] = SPEAKER_LINE_PATTERN.exec(text) ?? [];
  return timestampRaw === undefined ? undefined : { speaker: speaker.trim(), timestampRaw };
}

/** Whether a text that stands alone, or before a time, can be the name of a speaker. */
export function isLikelySpeakerLabel(text: string): boolean {
  return SPEAKER_LABEL_PATTERN.test(text) && !NO_LABEL.test(text) && !isSectionHeading(text);
}

const isSectionHeading = (line: string): boolean =>
  [SUMMARY_PATTERN, ACTION_ITEMS_PATTERN, KEY_POINTS_PATTERN, /^(?:speakers|transcript)$/i].some((pattern) =>
    pattern.test(line),
  );

export function parseTranscript(text: string, file: TranscriptFileFacts): ParsedOtterTranscript {
  const segments: OtterTranscriptSegment[] = [];
  const found = {
    hasOtterFooter: false,
    hasSummarySection: false,
    hasActionItems: false,
    hasKeyPoints: false,
  };
  let open: (SpeakerLine & { readonly lines: string[] }) | undefined;
  const lines = text.split("\n");
  for (const line of lines.map((each) => each.trim())) {
    const speakerLine = readSpeakerLine(line);
    if (line === OTTER_FOOTER) found.hasOtterFooter = true;
    else if (SUMMARY_PATTERN.test(line)) found.hasSummarySection = true;
    else if (ACTION_ITEMS_PATTERN.test(line)) found.hasActionItems = true;
    else if (KEY_POINTS_PATTERN.test(line)) found.hasKeyPoints = true;
    else if (speakerLine) {
      if (open) segments.push(toSegment(open, open.lines));
      open = { ...speakerLine, lines: [] };
    } else if (line !== "") open?.lines.push(line);
  }
  if (open) segments.push(toSegment(open, open.lines));
  return {
    fileName: file.fileName,
    fileSizeBytes: file.fileSizeBytes,
    fileDate: parseDateFromFilename(file.fileName),
    fileTitle: parseTitleFromFilename(file.fileName),
    segments,
    ...found,
    totalLineCount: lines.length,
  };
}

function toSegment({ speaker, timestampRaw }: SpeakerLine, lines: readonly string[]): OtterTranscriptSegment {
  const text = lines.join(" ").trim();
  return {
    speaker: speaker || "Unknown Speaker",
    timestampRaw,
    timestampSeconds: parseTimestampToSeconds(timestampRaw),
    text,
    wordCount: countWords(text),
    charCount: text.length,
    lineCount: lines.length,
  };
}

function parseTimestampToSeconds(timestamp: string): number {
  return timestamp.split(":").reduce((seconds, part) => seconds * 60 + Number(part), 0);
}

/** The day that a file's name tells, as "YYYY-MM-DD". */
export function parseDateFromFilename(fileName: string): string | undefined {
  const [, year, , month, day] = FILE_DATE.exec(fileName) ?? [];
  const date = `${year}-${month}-${day}`;
  const time = new Date(date);
  // The 31st of February would be in March.
  return Number.isNaN(time.getTime()) || !time.toISOString().startsWith(date) ? undefined : date;
}

function parseTitleFromFilename(fileName: string): string | undefined {
  const title = fileName.replace(FILE_ENDINGS, "").replace(FILE_DATE, "");
  return title.replace(/^[\s_.-]+|[\s_.-]+$/g, "") || undefined;
}

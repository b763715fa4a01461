import type { CountedBlock } from "./counted-block.ts";
import { isFilled } from "./readings.ts";

export const isTranscript = ({ type, subtype }: CountedBlock): boolean =>
  type === "conversation" && subtype === "transcribed-speech";

/** What somebody said without a break. Transcripts that were documents have paragraphs instead. */
export const isSegment = ({ type, subtype, original }: CountedBlock): boolean =>
  (type === "turn" && subtype === "speaker") || original.otter !== undefined;

export const hasTimestamp = ({ properties, processed }: CountedBlock): boolean =>
  isFilled(properties.timestamp ?? processed.timestamp);

import { isRecord } from "../../../../../shared/values.ts";
import type { CountedBlock } from "./counted-block.ts";
import { isFilled } from "./readings.ts";

export const isTranscript = ({ type, subtype }: CountedBlock): boolean =>
  type === "conversation" && subtype === "transcribed-speech";

/** What somebody said without a break. Transcripts that were documents have paragraphs instead. */
export const isSegment = ({ type, subtype, original }: CountedBlock): boolean =>
  (type === "turn" && subtype === "speaker") || isRecord(original.otter);

/** That of the recording: other times in a segment's block are those of the file. */
export const hasTimestamp = ({ processed }: CountedBlock): boolean => isFilled(processed.timestamp);

export function speakerOf({ properties, processed, original }: CountedBlock): unknown {
  const speaker = properties.speaker ?? processed.speaker;
  const { otter } = original;
  // Importers count those of each document for themselves.
  if (isRecord(otter)) return speaker && JSON.stringify([otter.relativeDirectory, otter.title, speaker]);
  // A time without a name is how a transcript begins what somebody unknown says.
  return speaker ?? (isFilled(processed.timestamp) ? "Unknown Speaker" : undefined);
}

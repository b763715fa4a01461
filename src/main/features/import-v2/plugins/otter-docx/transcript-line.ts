import type { BlockMetadata } from "../../framework/block-metadata.ts";
import type { PluginBlockOutput } from "../../framework/plugin-block-output.ts";
import { isLikelySpeakerLabel } from "../otter/parse-transcript.ts";

export interface TranscriptLine {
  readonly speaker?: string;
  /** As it is written, such as "0:03". */
  readonly timestamp?: string;
}

const CLOCK_READING = /(?<!\w)\d{1,2}:\d{2}(?::\d{2})?(?!\w)/;

/** Who speaks from a paragraph on, and when, as far as the paragraph tells. */
export function parseOtterDocxTranscriptLine(text: string): TranscriptLine {
  const line = text.trim();
  const reading = CLOCK_READING.exec(line);
  const label = line.slice(0, reading?.index).trim();
  return {
    ...(isLikelySpeakerLabel(label) && { speaker: label }),
    ...(reading && { timestamp: reading[0] }),
  };
}

/** Adds to a paragraph's entity who speaks, and when. */
export function withOtterDocxTranscriptProperties(
  entity: BlockMetadata["entity"],
  line: TranscriptLine,
): BlockMetadata["entity"] {
  const isFound = line.speaker !== undefined || line.timestamp !== undefined;
  return entity && isFound ? { ...entity, properties: { ...entity.properties, ...line } } : entity;
}

export function analyzeOtterDocxTranscriptBlocks(blocks: readonly PluginBlockOutput[]) {
  const properties = blocks.map(({ metadata }) => metadata?.entity?.properties ?? {});
  const speakers = properties.map(({ speaker }) =>
    String(speaker ?? "")
      .trim()
      .toLowerCase(),
  );
  return {
    speakerCount: new Set(speakers.filter(Boolean)).size,
    timestampCount: properties.filter(({ timestamp }) => String(timestamp ?? "").trim() !== "").length,
  };
}

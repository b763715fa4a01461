import { readSpeaker } from "../../../../../shared/reading/speaker.ts";
import type { PlainRecord } from "../../../libs/parse-record.ts";

/** Who says a text, for models: for them "you" is somebody else. Nothing where the one before goes on. */
export function nameSpeaker(metadata: PlainRecord): string | undefined {
  const speaker = readSpeaker(metadata);
  return speaker?.side === "self" ? "User" : speaker?.name || undefined;
}

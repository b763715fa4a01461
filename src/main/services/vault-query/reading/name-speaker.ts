import { readSpeaker } from "../../../../../shared/reading/speaker.ts";
import type { PlainRecord } from "../../../../../shared/values.ts";

/** What a program is told before a conversation begins, by its source or by the user. */
const INSTRUCTIONS: readonly unknown[] = ["system", "user-system"];

/**
 * Who says a text, for models: for them "you" is somebody else. Empty where nobody knows, and null where the one before
 * goes on.
 */
export function nameSpeaker(metadata: PlainRecord): string | null {
  const speaker = readSpeaker(metadata);
  if (speaker) return speaker.side === "self" ? "User" : speaker.name;
  const { shape } = metadata;
  return Array.isArray(shape) && INSTRUCTIONS.includes(shape[3]) ? "Instructions" : null;
}

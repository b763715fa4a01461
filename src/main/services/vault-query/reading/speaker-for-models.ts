import { readSpeaker, type Speaker, speakerCalled } from "../../../../../shared/reading/speaker.ts";
import type { PlainRecord } from "../../../../../shared/values.ts";

/** What a program is told before a conversation begins, by its source or by the user. */
const INSTRUCTIONS: readonly unknown[] = ["system", "user-system"];

/** Who says a text. Instructions, which people pass over, are said by somebody, too. Null where the one before goes on. */
export function readSpeakerForModels(metadata: PlainRecord): Speaker | null {
  const { shape } = metadata;
  const isInstruction = Array.isArray(shape) && INSTRUCTIONS.includes(shape[3]);
  return readSpeaker(metadata) ?? (isInstruction ? speakerCalled("Instructions") : null);
}

import type { ModelMessage } from "ai";
import type { RunJournalStep } from "./run-result.ts";

export const PARAGRAPH = "\n\n";

/** Has a conversation end with what its assistant said last, also where only tools have answered since. */
export function addLastWords(
  messages: readonly ModelMessage[],
  steps: readonly Pick<RunJournalStep, "modelResponse">[],
  addition: string | undefined,
): readonly ModelMessage[] {
  const isSaid = messages.at(-1)?.role === "assistant";
  if (isSaid && !addition) return messages;
  const words = steps.findLast(({ modelResponse }) => modelResponse.text)?.modelResponse.text;
  const content = [words, addition].filter(Boolean).join(PARAGRAPH);
  if (!content) return messages;
  return [...(isSaid ? messages.slice(0, -1) : messages), { role: "assistant", content }];
}

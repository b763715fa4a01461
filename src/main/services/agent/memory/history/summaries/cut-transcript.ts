/*
 * Splits a transcript into pieces of limited estimated size, keeping the order and the role of
 * each part.
 */
import { estimateTokens } from "../../../../../libs/estimate-tokens.ts";
import type { TranscriptMessage } from "./summary-prompts.ts";

/** Pieces of a conversation that a model can read one after the other. Messages that are too long are cut themselves. */
export function cutTranscript(
  messages: readonly TranscriptMessage[],
  maxTokens: number,
): readonly TranscriptMessage[][] {
  const pieces: TranscriptMessage[][] = [];
  let left = 0;
  for (const part of messages.flatMap((message) => cutMessage(message, maxTokens))) {
    const cost = estimateTokens(part.content);
    // With 100 tokens a piece, parts of 60 and 30 share one and a part of 20 opens the next.
    if (pieces.length === 0 || cost > left) {
      pieces.push([]);
      left = maxTokens;
    }
    pieces.at(-1)!.push(part);
    left -= cost;
  }
  return pieces;
}

function cutMessage({ role, content }: TranscriptMessage, maxTokens: number): TranscriptMessage[] {
  // An estimate of 250 with a limit of 100 gives three parts.
  const count = Math.ceil(estimateTokens(content) / maxTokens);
  if (count <= 1) return [{ role, content }];
  const length = Math.ceil(content.length / count);
  // A cut can fall inside a surrogate pair; toWellFormed replaces the lone halves, which are not
  // valid text.
  return Array.from({ length: count }, (_, index) => ({
    role,
    content: content.slice(index * length, (index + 1) * length).toWellFormed(),
  }));
}

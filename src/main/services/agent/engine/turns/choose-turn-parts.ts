import type { TurnPart } from "../../../../../../shared/agent/turn-parts.ts";

/**
 * What the user has seen of a turn also has the thoughts, each in its place. It holds only where it tells the whole
 * answer: an answer may have been changed once it was there, or never have streamed.
 */
export function chooseTurnParts(
  seen: readonly TurnPart[],
  recorded: readonly TurnPart[],
): readonly TurnPart[] {
  return seen.length > 0 && textOf(seen) === textOf(recorded) ? seen : recorded;
}

function textOf(parts: readonly TurnPart[]): string {
  return parts.map((part) => (part.kind === "text" ? part.text : "")).join("");
}

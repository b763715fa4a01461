import { withoutSections } from "./beside-answer.ts";
import { toWords } from "./to-words.ts";

export interface MessagePart {
  readonly text: string;
  /** It is thinking, or a tool. */
  readonly isBeside: boolean | number;
}

export interface RepeatedPart<Part> {
  readonly part: Part;
  /** It says more than the message repeats. */
  readonly isLonger: boolean;
}

/**
 * Messages of chats repeat the first line of what is said in them, cut where it is long. Gives the part that does say it:
 * one of the answer, or else what was thought or done for it.
 */
export function findRepeatedPart<Part extends MessagePart>(
  message: string,
  parts: readonly Part[],
): RepeatedPart<Part> | undefined {
  for (const part of parts.toSorted((one, other) => Number(one.isBeside) - Number(other.isBeside))) {
    const said = withoutSections(part.text);
    const common = compare(said.trim(), message.trim());
    if (common) return { part, isLonger: common === "longer" || said !== part.text };
  }
  return undefined;
}

function compare(text: string, message: string): "same" | "longer" | undefined {
  // Calls of tools begin with the tool's name.
  if (text !== "" && (text === message || message.endsWith(`: ${text}`))) return "same";
  // Quotes, lists and boxes have other signs in one of them.
  const line = toWords(message);
  if (line === "") return message !== "" && text.startsWith(message) ? "longer" : undefined;
  const words = toWords(text);
  if (words === line) return "same";
  return words.startsWith(line) ? "longer" : undefined;
}

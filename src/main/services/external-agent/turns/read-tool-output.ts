import { isRecord } from "../../../../../shared/values.ts";

const MAX_KEPT_CHARACTERS = 100_000;

/** What a tool gave back, for whoever reads the conversation later: its data, or else its words. Not if that is too much. */
export function readToolOutput(result: unknown): unknown {
  if (!isRecord(result)) return undefined;
  const { structuredContent, content } = result;
  const output = structuredContent ? { structuredContent } : Array.isArray(content) && joinTexts(content);
  return output && JSON.stringify(output).length <= MAX_KEPT_CHARACTERS ? output : undefined;
}

const joinTexts = (content: readonly unknown[]): string =>
  content.flatMap((item) => (isRecord(item) && typeof item.text === "string" ? item.text : [])).join("\n");

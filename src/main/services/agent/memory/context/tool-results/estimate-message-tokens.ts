import { isRecord } from "../../../../../../../shared/values.ts";
import { estimateTokens } from "../../../../../libs/estimate-tokens.ts";

/** How many tokens a model will probably make of a message. */
export function estimateMessageTokens({ content }: { readonly content: unknown }): number {
  const parts = Array.isArray(content) ? content : [content];
  return parts.reduce<number>((sum, part) => sum + estimateContentPartTokens(part), 0);
}

/** Pictures and files count with their names: what a model makes of them is its own matter. */
export function estimateContentPartTokens(part: unknown): number {
  if (!isRecord(part)) return estimateTokens(toText(part));
  const { type, text } = part;
  if (type === "text" && typeof text === "string") return estimateTokens(text);
  if (type !== "image" && type !== "file") return estimateTokens(toText(part));
  const descriptor = [part.filename, part.mediaType].find((name) => typeof name === "string" && name !== "");
  return estimateTokens(`[${type} attachment${descriptor ? ` ${descriptor}` : ""}]`);
}

export function toText(value: unknown): string {
  return typeof value === "string" ? value : (JSON.stringify(value) ?? "");
}

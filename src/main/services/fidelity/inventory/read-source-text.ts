import { readFileSync } from "node:fs";
import { decodeText } from "../../../../../shared/decode-text.ts";
import { messageOf } from "../../../libs/message-of.ts";

export const readSourceText = (path: string): string => decodeText(readFileSync(path));

/** The items of a list in JSON; none when the text holds anything else. What is no JSON fails with `failure`. */
export function parseJsonList(text: string, failure: string): readonly unknown[] {
  try {
    const value: unknown = JSON.parse(text);
    return Array.isArray(value) ? value : [];
  } catch (error) {
    throw new Error(`${failure}: ${messageOf(error)}`, { cause: error });
  }
}

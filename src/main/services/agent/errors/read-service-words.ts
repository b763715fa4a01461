import { isRecord, recordOf, textOf } from "../../../../../shared/values.ts";
import { beginningOf } from "../../../libs/beginning-of.ts";
import { sanitizeErrorText } from "../../../libs/sanitize-error-text.ts";

const MAX_CHARS = 200;
const MAX_DEPTH = 5;

/** Where the clients of services leave what they were sent. */
const SENT = ["data", "value", "responseBody"] as const;
/** Where services say what is wrong. */
const SAID = ["error", "message", "detail"] as const;

/** These tell of a reply that can't be read, in the client's words. */
const UNREADABLE_REPLY = /^AI_(?:TypeValidation|JSONParse|InvalidResponseData|EmptyResponseBody)Error$/;

/** Some model servers put what their model has written behind these words. */
const QUOTED_ANSWER = /(?<=\bparse input at pos \d+)\D.*/i;

/** Whether a service has answered, but not as it should. */
export function hasUnreadableReply(thrown: unknown): boolean {
  if (!isRecord(thrown)) return false;
  const { name, statusCode, cause } = thrown;
  return UNREADABLE_REPLY.test(textOf(name)) || (statusCode === 200 && hasUnreadableReply(cause));
}

/**
 * What a service itself says of a failure, as it may be shown: short, without keys, and never JSON. Empty where it has said
 * nothing.
 */
export function readServiceWords(thrown: unknown): string {
  const words = sanitizeErrorText(findWords(thrown))
    .replace(/^[A-Z]+(?:_[A-Z]+)+:\s*/, "")
    .replace(QUOTED_ANSWER, "")
    .replace(/[\s.:-]+$/, "");
  return words.length > MAX_CHARS ? `${beginningOf(words, MAX_CHARS - 1)}…` : words;
}

function findWords(thrown: unknown): string {
  if (!isRecord(thrown)) return withoutJson(textOf(thrown));
  for (const key of SENT) {
    const words = findWithin(readBody(thrown[key]));
    if (words) return words;
  }
  // The message is the client's, or only names the status.
  const isOfClient = hasUnreadableReply(thrown) || thrown.statusCode !== undefined;
  return isOfClient ? "" : withoutJson(textOf(thrown.message));
}

/** An answer in one piece, or the events of a stream. */
function readBody(sent: unknown): unknown {
  if (typeof sent !== "string") return sent;
  return parseJson(sent) ?? sent.split("\n").flatMap((line) => parseJson(line.replace(/^data:/, "")) ?? []);
}

function findWithin(sent: unknown, depth = 0): string {
  if (typeof sent === "string") return withoutJson(sent, depth);
  if (depth > MAX_DEPTH) return "";
  const parts = Array.isArray(sent) ? sent.filter(isRecord) : SAID.map((key) => recordOf(sent)[key]);
  for (const part of parts) {
    const words = findWithin(part, depth + 1);
    if (words) return words;
  }
  return "";
}

/** Services that pass on what others say often do so as JSON within a text. */
function withoutJson(text: string, depth = 0): string {
  const start = text.search(/[{[]\s*["'{[]/);
  if (start === -1) return text;
  const end = Math.max(text.lastIndexOf("}"), text.lastIndexOf("]")) + 1;
  return findWithin(parseJson(text.slice(start, end)), depth + 1) || text.slice(0, start);
}

function parseJson(text: string): object | undefined {
  try {
    const value: unknown = JSON.parse(text);
    return typeof value === "object" && value !== null ? value : undefined;
  } catch {
    return undefined;
  }
}

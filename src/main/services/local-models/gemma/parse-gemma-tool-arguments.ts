import { isRecord, type PlainRecord } from "../../../../../shared/values.ts";
import { messageOf } from "../../../libs/message-of.ts";
import { STRING_DELIMITER } from "./gemma-markup.ts";

const LITERALS: Readonly<Record<string, string>> = { True: "true", False: "false", None: "null" };
const IDENTIFIER = /^[A-Za-z_][\w-]*$/;

// What stands in a text is the model's message, however much it looks like something to put right.
const TEXTS_KEYS_AND_LITERALS =
  /<\|"\|>(?<delimited>.*?)<\|"\|>|"(?:[^"\\]|\\.)*"|(?<before>[{,]\s*)(?<key>[A-Za-z_][\w-]*)(?=\s*:)|\b(?:True|False|None)\b/gs;

/** Reads the arguments of a tool call, which a model writes in its own way and not always well. */
export function parseGemmaToolArguments(text: string): PlainRecord {
  const trimmed = text.trim();
  if (trimmed === "" || trimmed === "{}") return {};
  if (!trimmed.startsWith("{") || !trimmed.endsWith("}")) {
    throw new Error(`LOCAL_GEMMA_TOOL_PARSE_ERROR: expected object literal arguments, got ${text}`);
  }
  let reason = "not an object";
  try {
    const value: unknown = JSON.parse(toJson(trimmed));
    if (isRecord(value)) return value;
  } catch (error) {
    reason = messageOf(error);
  }
  const value = parseLeniently(trimmed);
  if (!value) throw new Error(`LOCAL_GEMMA_TOOL_PARSE_ERROR: could not parse tool arguments: ${reason}`);
  return value;
}

function toJson(text: string): string {
  return text.replace(TEXTS_KEYS_AND_LITERALS, (match, ...rest) => {
    const { delimited, before, key }: Record<string, string | undefined> = rest.at(-1);
    if (delimited !== undefined) return quote(delimited);
    return key === undefined ? (LITERALS[match] ?? match) : `${before}"${key}"`;
  });
}

// Some models escape what they write between delimiters, and some don't.
function quote(text: string): string {
  const quoted = `"${text}"`;
  try {
    JSON.parse(quoted);
    return quoted;
  } catch {
    return JSON.stringify(text);
  }
}

/** Undefined for what isn't even a list of names with values. */
function parseLeniently(text: string): PlainRecord | undefined {
  const entries: [string, unknown][] = [];
  for (const item of splitItems(text.slice(1, -1).trim())) {
    const colon = item.indexOf(":");
    const key = item
      .slice(0, Math.max(colon, 0))
      .trim()
      .replace(/^["']|["']$/g, "");
    if (!IDENTIFIER.test(key)) return undefined;
    entries.push([key, readScalar(item.slice(colon + 1))]);
  }
  return Object.fromEntries(entries);
}

/** At the commas outside of texts and brackets. */
function splitItems(text: string): string[] {
  const items: string[] = [];
  let start = 0;
  let depth = 0;
  let quoteMark = "";
  for (let at = 0; at < text.length; at++) {
    const character = text[at]!;
    if (quoteMark) {
      if (character === quoteMark && text[at - 1] !== "\\") quoteMark = "";
    } else if (character === '"' || character === "'") quoteMark = character;
    else if (character === "{" || character === "[") depth += 1;
    else if (character === "}" || character === "]") depth -= 1;
    else if (character === "," && depth === 0) {
      items.push(text.slice(start, at).trim());
      start = at + 1;
    }
  }
  const last = text.slice(start).trim();
  return last ? [...items, last] : items;
}

function readScalar(text: string): unknown {
  const value = text.replaceAll(STRING_DELIMITER, '"').trim();
  const quoted = /^"(.*)"$|^'(.*)'$/s.exec(value);
  if (quoted) return quoted[1] ?? quoted[2];
  if (/^-?\d+(?:\.\d+)?$/.test(value)) return Number(value);
  const literal = LITERALS[value] ?? value;
  return ["true", "false", "null"].includes(literal) ? JSON.parse(literal) : value;
}

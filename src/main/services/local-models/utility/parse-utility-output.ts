/*
 * Turns the raw reply of a model into the output shape that a request asked for, or into a refusal
 * with a reason. The shape's kind picks a parser from one table, which also decides which kinds
 * are supported. JSON shapes share one step that finds and parses the value before their own
 * checks, while labels are compared after normalizing. Bad replies come back as a result with ok
 * set to false instead of an exception, and tolerated deviations come back as warnings.
 */
import { messageOf } from "../../../libs/message-of.ts";
import { locateJson } from "./locate-json.ts";
import type { UtilityOutput, UtilityOutputKind } from "./utility-request.ts";

export type ParsedUtilityOutput =
  | { readonly ok: true; readonly output: unknown; readonly warnings: readonly string[] }
  | { readonly ok: false; readonly error: string };

type OutputOf<Kind extends UtilityOutputKind> = Extract<UtilityOutput, { kind: Kind }>;

/**
 * Mapped over the kinds, so a new kind of output doesn't compile until it has a parser here.
 */
const PARSERS: {
  readonly [Kind in UtilityOutputKind]: {
    readonly id: string;
    parse(reply: string, output: OutputOf<Kind>): ParsedUtilityOutput;
  };
} = {
  text: { id: "utility-text", parse: (reply) => accept(reply) },
  json_object: { id: "utility-json-object", parse: parseObject },
  enum: { id: "utility-enum", parse: parseLabel },
  list: { id: "utility-list", parse: parseList },
};

export function findOutputParserId(kind: string): string | undefined {
  // Own keys only: an inherited name such as "toString" finds no parser.
  return Object.hasOwn(PARSERS, kind) ? PARSERS[kind as UtilityOutputKind].id : undefined;
}

/** Makes a model's reply what was asked for. Small models like to say more than that. */
export function parseUtilityOutput(output: UtilityOutput, text: string): ParsedUtilityOutput {
  if (!findOutputParserId(output.kind)) return refuse(`Unsupported output shape ${output.kind}`);
  // The compiler can't tie the chosen parser to the kind of this output, hence the cast. The
  // trimmed reply is what the parsers see.
  return PARSERS[output.kind].parse(text.trim(), output as never);
}

function parseObject(reply: string): ParsedUtilityOutput {
  const found = parseJson(reply, "object");
  // A reply that is valid JSON as a whole is taken as it is, so "[1]" gets this far and is refused
  // here.
  return found.ok && !isObject(found.output) ? refuse("Expected a JSON object") : found;
}

function parseList(reply: string, { itemShape, maxItems }: OutputOf<"list">): ParsedUtilityOutput {
  const found = parseJson(reply, "array");
  if (!found.ok) return found;
  const items = found.output;
  if (!Array.isArray(items)) return refuse("Expected a JSON array");
  // A list that is too long is refused, not shortened. Compared with undefined, so that a limit of
  // 0 still counts.
  if (maxItems !== undefined && items.length > maxItems) {
    return refuse(`Expected at most ${maxItems} list items, got ${items.length}`);
  }
  if (itemShape === "text" && !items.every((item) => typeof item === "string")) {
    return refuse("Expected every list item to be text");
  }
  if (itemShape === "json_object" && !items.every(isObject)) {
    return refuse("Expected every list item to be a JSON object");
  }
  return found;
}

function parseLabel(reply: string, { labels }: OutputOf<"enum">): ParsedUtilityOutput {
  const whole = findLabel(reply, labels);
  if (whole !== undefined) return accept(whole);
  // The whole reply goes first, so this line matters just for replies such as "no\nIt says so.",
  // where the first line alone is a label.
  const first = findLabel(reply.split(/\r?\n/, 1)[0]!, labels);
  if (first === undefined) return refuse(`Expected one of: ${labels.join(", ")}`);
  return accept(first, ["Enum parser ignored trailing text after the first line"]);
}

function findLabel(text: string, labels: readonly string[]): string | undefined {
  const matches = labels.filter((label) => normalizeLabel(label) === normalizeLabel(text));
  // Labels that differ only in case or quotes, such as "Yes" and "yes", both match and so give no
  // answer, rather than an arbitrary one.
  return matches.length === 1 ? matches[0] : undefined;
}

/** Case, quotes and a full stop don't matter. */
function normalizeLabel(text: string): string {
  // '"No."' becomes '"no."' and then "no". Full stops go at the end only, so a label such as
  // ".net" keeps its first character.
  return text
    .toLowerCase()
    .replace(/\s+/g, " ")
    .replace(/^[\s"'`*]+|[\s"'`*.]+$/g, "");
}

function parseJson(reply: string, kind: "object" | "array"): ParsedUtilityOutput {
  const found = locateJson(reply, kind);
  if (!found) return refuse(`No JSON ${kind} found`);
  try {
    const warnings = found.isWholeText ? [] : [`Parser extracted JSON ${kind} from surrounding text`];
    // The located piece may still be invalid, for instance when the reply was cut off; parsing
    // then throws and becomes a refusal.
    return accept(JSON.parse(found.json), warnings);
  } catch (error) {
    return refuse(`Invalid JSON ${kind}: ${messageOf(error)}`);
  }
}

function isObject(value: unknown): boolean {
  // The type of null is "object" too, and so is that of an array.
  return typeof value === "object" && value !== null && !Array.isArray(value);
}

function accept(output: unknown, warnings: readonly string[] = []): ParsedUtilityOutput {
  return { ok: true, output, warnings };
}

function refuse(error: string): ParsedUtilityOutput {
  return { ok: false, error };
}

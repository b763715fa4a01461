import type { ApprovalFact } from "../../../../shared/actions/approval-payload.ts";
import { isRecord } from "../../../../shared/values.ts";
import { maskSecrets } from "../../libs/mask-secrets.ts";
import { toReadableJson } from "../receipts/receipt-value.ts";

const MAX_VALUE_CHARS = 500;
const MAX_LISTED = 50;
// A secret that is cut off in the middle would not be recognised.
const MASKED_CHARS = 2000;
/** Leaves room for what else an action puts on its card. */
const MAX_BYTES = 3800;

interface Field {
  readonly path: readonly string[];
  readonly value: unknown;
}

/** A fact whose whole text stays at hand, since nobody can allow what they can't read. */
export interface CutFact extends ApprovalFact {
  readonly isCut: true;
  readonly readWhole: () => string;
}

interface Shortening {
  readonly extent?: string | undefined;
  /** Whether there is more than the text tells. */
  readonly isPart?: boolean | undefined;
  readonly maxChars?: number | undefined;
}

/** What an action is asked to do, field by field, as far as a card has room for it. Secrets are left out. */
export function summarizeInput(input: unknown): readonly (ApprovalFact | CutFact)[] {
  const fields = listFields(JSON.parse(toReadableJson(input) ?? "null"));
  return fitFacts(fields, MAX_BYTES, toFact, (field) => `${toLabel(field.path)}: ${tellWhole(field)}`);
}

/** As many facts as there is room for. One more holds all others. */
export function fitFacts<Item>(
  items: readonly Item[],
  maxBytes: number,
  toFact: (item: Item) => ApprovalFact | CutFact,
  tell: (item: Item) => string,
): readonly (ApprovalFact | CutFact)[] {
  const facts: ApprovalFact[] = [];
  let bytes = 0;
  for (const item of items) {
    const fact = toFact(item);
    bytes += Buffer.byteLength(JSON.stringify(fact)) + 1;
    if (bytes > maxBytes) {
      const others = items.slice(facts.length);
      const readWhole = () => others.map(tell).join("\n");
      return [...facts, { label: "Further details", value: String(others.length), isCut: true, readWhole }];
    }
    facts.push(fact);
  }
  return facts;
}

function toFact(field: Field): ApprovalFact | CutFact {
  const { path, value } = field;
  const fact = { label: toLabel(path), value: describe(path.at(-1) ?? "", value) };
  if (!fact.value.endsWith(" in all)")) return fact;
  return { ...fact, isCut: true, readWhole: () => tellWhole(field) };
}

function tellWhole({ path, value }: Field): string {
  const whole = mask(path.at(-1) ?? "", value);
  return Array.isArray(whole) ? whole.join("\n") : String(whole);
}

function listFields(value: unknown, path: readonly string[] = []): Field[] {
  const isList = Array.isArray(value) && value.some((member) => typeof member === "object");
  if (isRecord(value) || isList) {
    return Object.entries(value).flatMap(([name, member]) =>
      listFields(member, [...path, isList ? String(Number(name) + 1) : name]),
    );
  }
  return path.length > 0 ? [{ path, value }] : [];
}

function describe(name: string, value: unknown): string {
  if (typeof value === "boolean") return value ? "yes" : "no";
  // What is emptied is a change too.
  if (value === null || value === "" || (Array.isArray(value) && value.length === 0)) return "none";
  if (!Array.isArray(value)) {
    const text = String(value);
    return shorten(String(mask(name, text.slice(0, MASKED_CHARS))), { extent: `${text.length} characters` });
  }
  const listed = mask(name, value.slice(0, MAX_LISTED));
  const text = Array.isArray(listed) ? listed.join(", ") : String(listed);
  return shorten(text, { extent: String(value.length), isPart: value.length > MAX_LISTED });
}

function mask(name: string, value: unknown): unknown {
  return JSON.parse(maskSecrets(JSON.stringify({ [name]: value })))[name];
}

/** Who reads only the beginning is told how much there is. */
export function shorten(
  text: string,
  { extent = `${text.length} characters`, isPart = false, maxChars = MAX_VALUE_CHARS }: Shortening = {},
): string {
  if (text.length <= maxChars) return isPart ? `${text} (${extent} in all)` : text;
  return `${text.slice(0, maxChars - 1)}… (${extent} in all)`;
}

/** "Config: folder path" for `config.folderPath`, and "Rows 2: text" for `rows[1].text`. */
function toLabel(path: readonly string[]): string {
  const words = path
    .join(": ")
    .replace(/: (?=\d+(?::|$))/g, " ")
    .replace(/([a-z\d])([A-Z])/g, "$1 $2")
    .replace(/\b[A-Z](?=[a-z])/g, (letter) => letter.toLowerCase());
  return words.charAt(0).toUpperCase() + words.slice(1);
}

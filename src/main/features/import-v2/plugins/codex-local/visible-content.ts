import { isRecord, type PlainRecord } from "../../../../../../shared/values.ts";

export interface VisibleContent {
  readonly text: string;
  readonly imageCount: number;
}

/** Under these names stands what people, the assistant and its tools say. */
const TEXT_KEYS = new Set([
  "text",
  "content",
  "message",
  "summary",
  "refusal",
  "reasoning",
  "transcript",
  "arguments",
  "input",
  "output",
  "result",
  "stdout",
  "stderr",
  "command",
  "cmd",
  "query",
  "queries",
  "pattern",
  "url",
  "error",
]);
const NOT_ENTERED = new Set(["metadata", "usage", "annotations"]);

/** All that there is to read in these records, each text once. */
export function collectVisibleContent(...records: readonly PlainRecord[]): VisibleContent {
  const visited = new Set<object>();
  const texts = new Set<string>();
  const lines: string[] = [];
  let imageCount = 0;

  const visit = (value: unknown, key: string): void => {
    if (typeof value === "string") {
      const text = value.trim();
      if (!text || !isVisibleTextKey(key) || texts.has(text)) return;
      texts.add(text);
      lines.push(text);
    } else if (typeof value === "object" && value !== null && !visited.has(value)) {
      visited.add(value);
      visitMembers(value, key);
    }
  };
  const visitMembers = (value: object, key: string): void => {
    if (Array.isArray(value)) {
      for (const element of value) visit(element, key);
      return;
    }
    const placeholder = isRecord(value) ? imagePlaceholderFor(value) : undefined;
    if (placeholder) {
      lines.push(placeholder);
      imageCount += 1;
      return;
    }
    for (const [name, member] of Object.entries(value)) {
      if (!NOT_ENTERED.has(name)) visit(member, name);
    }
  };
  for (const record of records) visit(record, "");
  return { text: lines.join("\n"), imageCount };
}

export function isVisibleTextKey(key: string): boolean {
  return TEXT_KEYS.has(key);
}

function imagePlaceholderFor({ type, image_url }: PlainRecord): string | undefined {
  const isImage =
    image_url !== undefined || (typeof type === "string" && /^(?:input_|output_)?image$/.test(type));
  return isImage ? "[Image]" : undefined;
}

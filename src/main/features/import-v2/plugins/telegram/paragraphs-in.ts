import { isRecord } from "../../../../../../shared/values.ts";

/** Under which Telegram has the words of whatever a message shares. */
const NAMES_OF_WORDS: ReadonlySet<string> = new Set(["title", "text", "description", "caption", "author"]);

/** The words of a checklist, an invoice or any other object, however deep they stand in it. */
export function paragraphsIn(value: unknown): string[] {
  if (Array.isArray(value)) return value.flatMap(paragraphsIn);
  if (!isRecord(value)) return [];
  return Object.entries(value).flatMap(([name, inner]) =>
    NAMES_OF_WORDS.has(name) ? joinParts(inner) || [] : paragraphsIn(inner),
  );
}

/** What looks different within a paragraph stands in a part of its own. */
function joinParts(words: unknown): string {
  if (Array.isArray(words)) return words.map(joinParts).join("");
  if (isRecord(words)) return "text" in words ? joinParts(words.text) : paragraphsIn(words).join("\n");
  return typeof words === "string" || typeof words === "number" ? String(words) : "";
}

import { isRecord } from "../../../../../shared/values.ts";
import { escapeSourceText } from "../projections/escape-source-text.ts";
import { unescapeSourceText } from "../projections/unescape-source-text.ts";

/** The same answer with every text in it escaped, names of fields included: metadata has them from its source. */
export function escapeVaultTexts<Value>(value: Value): Value {
  return changeTexts(value, (text) => escapeSourceText(text).text) as Value;
}

/** What a model was given to read, as people read it. */
export function unescapeVaultTexts(value: unknown): unknown {
  return changeTexts(value, unescapeSourceText);
}

function changeTexts(value: unknown, change: (text: string) => string): unknown {
  if (typeof value === "string") return change(value);
  if (Array.isArray(value)) return value.map((item) => changeTexts(item, change));
  if (!isRecord(value) || value instanceof Date) return value;
  return Object.fromEntries(
    Object.entries(value).map(([key, field]) => [change(key), changeTexts(field, change)]),
  );
}

import { isRecord } from "../../../../../shared/values.ts";
import { escapeSourceText } from "../projections/escape-source-text.ts";

/** The same answer with every text in it escaped, names of fields included: metadata has them from its source. */
export function escapeVaultTexts<Value>(value: Value): Value {
  return escapeWithin(value) as Value;
}

function escapeWithin(value: unknown): unknown {
  if (typeof value === "string") return escapeSourceText(value).text;
  if (Array.isArray(value)) return value.map(escapeWithin);
  if (!isRecord(value) || value instanceof Date) return value;
  return Object.fromEntries(
    Object.entries(value).map(([key, field]) => [escapeWithin(key), escapeWithin(field)]),
  );
}

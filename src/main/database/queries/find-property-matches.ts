import { isRecord, parseRecord } from "../../../../shared/values.ts";
import { visitPropertyTexts } from "../vault/property-text-of.ts";

export interface PropertyMatch {
  readonly key: string;
  readonly value: string;
}

/** What stands beside a block's text and contains one of the terms, which are in lower case. */
export function findPropertyMatches(metadata: unknown, terms: readonly string[]): PropertyMatch[] {
  const record = typeof metadata === "string" ? parseRecord(metadata) : metadata;
  if (terms.length === 0 || !isRecord(record)) return [];
  const matches = new Map<string, PropertyMatch>();
  visitPropertyTexts(record, (value, path) => {
    const text = value.toLowerCase();
    if (!terms.some((term) => text.includes(term))) return;
    const key = path.join(".");
    matches.set(`${key}:${value}`, { key, value });
  });
  return [...matches.values()];
}

import { isRecord, parseRecord } from "../../../../shared/values.ts";
import { parseEntityProperties } from "../vault/parse-entity-properties.ts";
import { calloutTitlesOf, seriesOf } from "../vault/property-text-of.ts";
import { visitEntityTexts } from "../vault/visit-entity-texts.ts";

export interface PropertyMatch {
  readonly key: string;
  readonly value: string;
}

/** What stands beside a block's text and contains one of the terms, which are in lower case. */
export function findPropertyMatches(metadata: unknown, terms: readonly string[]): PropertyMatch[] {
  const record = typeof metadata === "string" ? parseRecord(metadata) : metadata;
  if (terms.length === 0 || !isRecord(record)) return [];
  const matches = new Map<string, PropertyMatch>();
  const compare = (value: string, path: readonly string[]): void => {
    const text = value.toLowerCase();
    if (!terms.some((term) => text.includes(term))) return;
    const key = path.join(".");
    matches.set(`${key}:${value}`, { key, value });
  };
  visitEntityTexts(parseEntityProperties(record), compare);
  for (const title of calloutTitlesOf(record)) compare(title, ["title"]);
  for (const [key, texts] of Object.entries(seriesOf(record))) for (const text of texts) compare(text, [key]);
  return [...matches.values()];
}

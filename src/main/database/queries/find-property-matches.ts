/*
 * Collects from a block's metadata, given as JSON text or as a record, the texts that the caller's
 * test accepts.
 */
import { isRecord, parseRecord } from "../../../../shared/values.ts";
import { visitPropertyTexts } from "../vault/property-text-of.ts";

export interface PropertyMatch {
  readonly key: string;
  readonly value: string;
}

/** What stands beside a block's text and was found. */
export function findPropertyMatches(metadata: unknown, isFound: (text: string) => boolean): PropertyMatch[] {
  const record = typeof metadata === "string" ? parseRecord(metadata) : metadata;
  if (!isRecord(record)) return [];
  // Entries of a list can share a path, so the same value under the same path is kept once.
  const matches = new Map<string, PropertyMatch>();
  visitPropertyTexts(record, (value, path) => {
    if (!isFound(value)) return;
    const key = path.join(".");
    matches.set(`${key}:${value}`, { key, value });
  });
  return [...matches.values()];
}

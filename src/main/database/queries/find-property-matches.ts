import { visitEntityTexts } from "../vault/visit-entity-texts.ts";

export interface PropertyMatch {
  readonly key: string;
  readonly value: string;
}

/** The entity properties in a block's metadata, which is JSON text or what was read from it. */
export function parseEntityProperties(metadata: unknown): Record<string, unknown> | undefined {
  const { entity } = asRecord(typeof metadata === "string" ? parseJson(metadata) : metadata) ?? {};
  return asRecord(asRecord(entity)?.properties);
}

/** Those entity properties that contain one of the terms, which are in lower case. */
export function findPropertyMatches(metadata: unknown, terms: readonly string[]): PropertyMatch[] {
  const properties = terms.length > 0 ? parseEntityProperties(metadata) : undefined;
  const matches = new Map<string, PropertyMatch>();
  visitEntityTexts(properties, (value, path) => {
    const text = value.toLowerCase();
    if (!terms.some((term) => text.includes(term))) return;
    const key = path.join(".");
    matches.set(`${key}:${value}`, { key, value });
  });
  return [...matches.values()];
}

function asRecord(value: unknown): Record<string, unknown> | undefined {
  const isRecord = typeof value === "object" && value !== null && !Array.isArray(value);
  return isRecord ? (value as Record<string, unknown>) : undefined;
}

function parseJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}

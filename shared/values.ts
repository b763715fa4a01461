export type PlainRecord = Record<string, unknown>;

/** Whether a value has named members. Lists have none. */
export function isRecord(value: unknown): value is PlainRecord {
  return typeof value === "object" && value !== null && !Array.isArray(value);
}

/** The members of a value; none, if it has no names for them. */
export function recordOf(value: unknown): PlainRecord {
  return isRecord(value) ? value : {};
}

/** Empty for whatever is no text. */
export function textOf(value: unknown): string {
  return typeof value === "string" ? value : "";
}

/** A text that says something; nothing for an empty one, too. */
export function filledTextOf(value: unknown): string | undefined {
  return textOf(value) || undefined;
}

/** The record that a JSON text holds; nothing when it holds anything else or is no JSON. */
export function parseRecord(json: string | null | undefined): PlainRecord | undefined {
  if (!json) return undefined;
  try {
    const value: unknown = JSON.parse(json);
    return isRecord(value) ? value : undefined;
  } catch {
    return undefined;
  }
}

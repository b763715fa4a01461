export type PlainRecord = Record<string, unknown>;

/** Whether a value has named members. Lists have none. */
export function isRecord(value: unknown): value is PlainRecord {
  return typeof value === "object" && value !== null && !Array.isArray(value);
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

/** Reads an API key as it may have been stored: as `{ apiKey }` in JSON, as a text in JSON, or bare. */
export function parseStoredApiKey(stored: string | null): string | undefined {
  if (!stored) return undefined;
  let value: unknown;
  try {
    value = JSON.parse(stored);
  } catch {
    return stored;
  }
  const key = typeof value === "object" && value !== null && "apiKey" in value ? value.apiKey : value;
  return typeof key === "string" && key !== "" ? key : undefined;
}

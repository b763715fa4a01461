/**
 * Whether the vault holds what the source tells, if in another form: a number as text, a flag as number, or only the
 * addresses of "Ann <ann@example.org>".
 */
export function isSameValue(source: unknown, stored: unknown): boolean {
  if (Array.isArray(stored)) return stored.length > 0 && stored.every((part) => isSameValue(source, part));
  if (Array.isArray(source)) return source.length > 0 && source.every((part) => isSameValue(part, stored));
  if (!isPlain(source) || !isPlain(stored)) return false;
  const told = asText(source);
  const held = asText(stored);
  return told === held || (held.includes("@") && told.toLowerCase().includes(held.toLowerCase()));
}

const isPlain = (value: unknown): value is string | number | boolean =>
  typeof value === "string" || typeof value === "number" || typeof value === "boolean";

const asText = (value: string | number | boolean): string =>
  typeof value === "boolean" ? String(Number(value)) : String(value).normalize().replace(/\s+/g, " ").trim();

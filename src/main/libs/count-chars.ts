/** The length of all texts and bytes in a value: they are what makes it large. */
export function countChars(value: unknown): number {
  if (typeof value === "string" || value instanceof Uint8Array) return value.length;
  if (typeof value !== "object" || value === null) return 0;
  let count = 0;
  // A list of its values would have to be made for each of a million rows.
  for (const name in value) count += countChars((value as Record<string, unknown>)[name]);
  return count;
}

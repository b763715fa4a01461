/** The same text for the same value, whatever the order of its keys. It takes what JSON refuses, too. */
export function canonicalJson(value: unknown, path: readonly object[] = []): string {
  if (typeof value === "bigint") return JSON.stringify(String(value));
  if (typeof value === "function" || typeof value === "symbol") return JSON.stringify(`[${typeof value}]`);
  if (typeof value !== "object" || value === null) return JSON.stringify(value) ?? "";
  if (path.includes(value)) return JSON.stringify("[Circular]");
  const below = [...path, value];
  if (Array.isArray(value)) return `[${value.map((item) => canonicalJson(item, below)).join(",")}]`;
  const members = Object.entries(value)
    .sort(([one], [other]) => (one < other ? -1 : 1))
    .map(([key, member]) => `${JSON.stringify(key)}:${canonicalJson(member, below)}`);
  return `{${members.join(",")}}`;
}

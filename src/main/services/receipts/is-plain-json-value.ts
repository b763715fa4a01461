/** Whether JSON can say the same. A record that is reached twice would come back as two. */
export function isPlainJsonValue(value: unknown, visited: Set<object> = new Set()): boolean {
  if (value === null || value === undefined) return true;
  if (typeof value !== "object") return ["string", "number", "boolean"].includes(typeof value);
  if (visited.has(value)) return false;
  visited.add(value);
  return Object.values(value).every((member) => isPlainJsonValue(member, visited));
}

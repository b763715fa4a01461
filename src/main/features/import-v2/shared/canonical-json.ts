/**
 * The one JSON text of a value: the same value always gives the same bytes, so that a hash over them is stable.
 * What JSON can't say is refused rather than left out.
 */
export function canonicalJSON(value: unknown): string {
  switch (typeof value) {
    case "string":
    case "number":
    case "boolean":
      return JSON.stringify(value);
    case "undefined":
    case "function":
    case "symbol":
      throw new TypeError(`canonicalJSON: ${typeof value} is not representable`);
    case "object":
      if (value === null) return "null";
      // Array.from also visits the holes of a list.
      if (Array.isArray(value)) return `[${Array.from(value, canonicalJSON).join(",")}]`;
      return `{${Object.entries(value)
        .sort(([a], [b]) => (a < b ? -1 : 1))
        .map(([key, member]) => `${JSON.stringify(key)}:${canonicalJSON(member)}`)
        .join(",")}}`;
    default:
      throw new TypeError(`canonicalJSON: unsupported type ${typeof value}`);
  }
}

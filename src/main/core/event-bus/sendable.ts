/**
 * Copies a value into what a page's message can carry. Functions, symbols and fields without a value are left out, as
 * in JSON, and a value that contains itself ends there; dates, bytes and errors stay what they are.
 */
export function toSendable(value: unknown, containers: readonly object[] = []): unknown {
  if (typeof value === "bigint") return String(value);
  if (typeof value === "function" || typeof value === "symbol") return undefined;
  if (typeof value !== "object" || value === null) return value;
  if (value instanceof Date || value instanceof ArrayBuffer || ArrayBuffer.isView(value)) return value;
  if (containers.includes(value)) return "[Circular]";

  const inner = [...containers, value];
  if (Array.isArray(value)) return value.map((item) => toSendable(item, inner) ?? null);
  if (value instanceof Map) return new Map(toSendable([...value], inner) as [unknown, unknown][]);
  if (value instanceof Set) return new Set(toSendable([...value], inner) as unknown[]);
  if (value instanceof Error) return copyError(value, inner);
  if ("toJSON" in value && typeof value.toJSON === "function") return toSendable(value.toJSON(), inner);
  return copyFields(value, inner);
}

function copyFields(value: object, containers: readonly object[]): Record<string, unknown> {
  const fields: [name: string, copy: unknown][] = [];
  for (const [name, field] of Object.entries(value)) {
    const copy = toSendable(field, containers);
    if (copy !== undefined) fields.push([name, copy]);
  }
  return Object.fromEntries(fields);
}

function copyError(error: Error, containers: readonly object[]): Error {
  const copy = new Error(
    error.message,
    "cause" in error ? { cause: toSendable(error.cause, containers) } : {},
  );
  copy.name = error.name;
  copy.stack = error.stack;
  return Object.assign(copy, copyFields(error, containers));
}

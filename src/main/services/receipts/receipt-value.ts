import { createHash } from "node:crypto";

// Nobody reads a whole search result in a receipt, and every call of every program leaves one.
const MAX_BYTES = 64 * 1024;
const SECRET_KEYS = /^(?:token|api_?key|password|secret)$/i;

/** The JSON text under which a value may be stored: without secrets and raw bytes, and never long. */
export function toReceiptText(value: unknown): string | undefined {
  const text = JSON.stringify(toPlain(value, "", []));
  if (text === undefined || Buffer.byteLength(text) <= MAX_BYTES) return text;
  const sha256 = createHash("sha256").update(text).digest("hex");
  return JSON.stringify({ omitted: "too long for a receipt", bytes: Buffer.byteLength(text), sha256 });
}

/** A copy of the value as it may be stored. */
export function toReceiptValue(value: unknown): unknown {
  const text = toReceiptText(value);
  return text === undefined ? undefined : JSON.parse(text);
}

function toPlain(value: unknown, key: string, ancestors: readonly object[]): unknown {
  if (typeof value === "string") return value && SECRET_KEYS.test(key) ? "[redacted]" : value;
  if (typeof value === "bigint") return value.toString();
  if (typeof value !== "object" || value === null) return value;
  if (ArrayBuffer.isView(value)) return { omitted: "raw bytes", bytes: value.byteLength };
  if (value instanceof Date) return value.toJSON();
  if (ancestors.includes(value)) return "[Circular]";
  const here = [...ancestors, value];
  if (Array.isArray(value)) return value.map((member) => toPlain(member, key, here));
  return Object.fromEntries(
    Object.entries(value).map(([name, member]) => [name, toPlain(member, name, here)]),
  );
}

import { createHash } from "node:crypto";
import { serializeError } from "../../../../shared/logging/serialize-error.ts";
import { maskSecrets } from "../../libs/mask-secrets.ts";
import { messageOf } from "../../libs/message-of.ts";

// Nobody reads a whole search result in a receipt, and every call of every program leaves one.
const MAX_BYTES = 64 * 1024;

/**
 * The JSON text under which a value may be stored: without secrets and raw bytes, and never long. Whoever has made the
 * value's text already hands it over.
 */
export function toReceiptText(value: unknown, text = toReadableJson(value)): string | undefined {
  if (text === undefined) return undefined;
  const bytes = Buffer.byteLength(text);
  if (bytes <= MAX_BYTES) return maskSecrets(text);
  const sha256 = createHash("sha256").update(text).digest("hex");
  return JSON.stringify({ omitted: "too long for a receipt", bytes, sha256 });
}

/** A copy of the value as it may be stored. */
export function toReceiptValue(value: unknown, json?: string): unknown {
  const text = toReceiptText(value, json);
  return text === undefined ? undefined : JSON.parse(text);
}

/** The whole value as JSON text. Whatever a call was given, it leaves a receipt. */
export function toReadableJson(value: unknown): string | undefined {
  try {
    return JSON.stringify(toPlain(value, []));
  } catch (error) {
    return JSON.stringify({ omitted: "unreadable", error: messageOf(error) });
  }
}

function toPlain(value: unknown, ancestors: readonly object[]): unknown {
  if (typeof value === "bigint") return value.toString();
  if (typeof value !== "object" || value === null) return value;
  if (ArrayBuffer.isView(value)) return { omitted: "raw bytes", bytes: value.byteLength };
  if (ancestors.includes(value)) return "[Circular]";
  if (value instanceof Error) {
    const { stack, ...error } = serializeError(value);
    return error;
  }
  if ("toJSON" in value) return value;
  const here = [...ancestors, value];
  if (Array.isArray(value)) return value.map((member) => toPlain(member, here));
  return Object.fromEntries(Object.entries(value).map(([name, member]) => [name, toPlain(member, here)]));
}

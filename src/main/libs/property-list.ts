import { parse } from "@plist/parse";
import { isRecord, type PlainRecord } from "../../../shared/values.ts";
import { countPlistValues } from "./count-plist-values.ts";

/** Strangers send some of these lists. */
const MOST_VALUES = 1_000_000;

/** What a binary or XML property list says; nothing when it can't be read. */
export function readPropertyList(blob: Uint8Array | null | undefined): PlainRecord | undefined {
  if (!(blob instanceof Uint8Array) || blob.length === 0) return undefined;
  const bytes = Buffer.from(blob);
  try {
    const isBinary = bytes.toString("latin1", 0, 6) === "bplist";
    if (isBinary && countPlistValues(bytes) > MOST_VALUES) return undefined;
    // The library reads XML as text only.
    const list = toPlain(parse(isBinary ? new Uint8Array(bytes).buffer : bytes.toString("utf8")));
    return isRecord(list) ? list : undefined;
  } catch {
    return undefined;
  }
}

function toPlain(value: unknown): unknown {
  if (typeof value === "bigint") return Number(value);
  if (value instanceof ArrayBuffer) return new Uint8Array(value);
  if (Array.isArray(value)) return value.map(toPlain);
  if (!isRecord(value) || value instanceof Date) return value;
  return Object.fromEntries(Object.entries(value).map(([key, member]) => [key, toPlain(member)]));
}

/** The same without bytes, which nobody could read in metadata. */
export function withoutBytes<Value>(value: Value): Value {
  if (Array.isArray(value)) return value.filter((each) => !isBytes(each)).map(withoutBytes) as Value;
  if (!isRecord(value) || (value as unknown) instanceof Date) return value;
  const members = Object.entries(value).filter(([, member]) => !isBytes(member));
  return Object.fromEntries(members.map(([key, member]) => [key, withoutBytes(member)])) as Value;
}

const isBytes = (value: unknown): boolean => value instanceof Uint8Array;

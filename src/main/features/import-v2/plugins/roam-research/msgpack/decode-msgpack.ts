import { Unpackr } from "msgpackr";
import { messageOf } from "../../../../../libs/message-of.ts";
import { findList, findMap, findValueEnd, type MsgpackContainer } from "./msgpack-layout.ts";

/** Entity, attribute, value and transaction; attributes by their place in the list of their names. */
export type Datom = readonly [entityId: number, attributeId: number, value: unknown, transaction: number];

/** They are decoded when they are read: all of them at once may not fit into memory. */
export interface Datoms {
  readonly byteLength: number;
  /** Those between two places, each with its own. */
  read(start: number, end: number, visit: (datom: Datom, start: number) => void): void;
}

/** A graph's backup. */
export interface RoamDocument {
  readonly [key: string]: unknown;
  readonly db: {
    readonly [key: string]: unknown;
    readonly eavt: Datoms;
  };
}

// Else even the times of blocks would be of a type that JSON doesn't know.
const unpackr = new Unpackr({ useRecords: false, int64AsType: "number" });

export function decodeMsgpack(bytes: Uint8Array): RoamDocument {
  try {
    return decodeDocument(Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength));
  } catch (error) {
    throw new Error(`Failed to decode msgpack: ${messageOf(error)}`, { cause: error });
  }
}

function decodeDocument(bytes: Buffer): RoamDocument {
  const map = findMap(bytes, 0);
  if (!map) throw new Error("Invalid msgpack structure: expected object");
  const { db, ...document } = decodeMap(bytes, map, "db", (at) => decodeDatabase(bytes, at));
  if (!db) throw new Error("Invalid msgpack structure: missing db object");
  return { ...document, db };
}

function decodeDatabase(bytes: Buffer, at: number) {
  const map = findMap(bytes, at);
  if (!map) return undefined;
  const { eavt, ...database } = decodeMap(bytes, map, "eavt", (start, end) => findDatoms(bytes, start, end));
  if (!eavt) throw new Error("Invalid msgpack structure: missing db.eavt array");
  return { ...database, eavt };
}

function findDatoms(bytes: Buffer, at: number, end: number): Datoms | undefined {
  const list = findList(bytes, at);
  if (!list) return undefined;
  const datoms = bytes.subarray(list.start, end);
  return {
    byteLength: datoms.length,
    read(start, end, visit) {
      if (start === end) return;
      unpackr.unpackMultiple(datoms.subarray(start, end), (datom, offset = 0) => {
        visit(datom, start + offset);
      });
    },
  };
}

/** Decodes all of a map but for one member, which is read in its own way. */
function decodeMap<Key extends string, Member>(
  bytes: Buffer,
  { count, start }: MsgpackContainer,
  ownKey: Key,
  readMember: (start: number, end: number) => Member,
) {
  const members: Record<string, unknown> = {};
  let member: Member | undefined;
  let at = start;
  for (let index = 0; index < count; index += 1) {
    const keyEnd = findValueEnd(bytes, at);
    const valueEnd = findValueEnd(bytes, keyEnd);
    const key = String(unpackr.unpack(bytes.subarray(at, keyEnd)));
    if (key === ownKey) member = readMember(keyEnd, valueEnd);
    else members[key] = unpackr.unpack(bytes.subarray(keyEnd, valueEnd));
    at = valueEnd;
  }
  return { ...members, [ownKey]: member } as Record<string, unknown> & Record<Key, Member | undefined>;
}

/*
 * Turns the bytes of a backup into a plain object, except for `db.eavt`, which becomes a `Datoms`
 * that still reads from those bytes. Control goes down two maps: `decodeDocument` has `decodeMap`
 * hand the place of `db` to `decodeDatabase`, which does the same for `eavt` with `findDatoms`.
 * Each level gives back the place behind what it read, so that the level above goes on from there.
 */
import { messageOf } from "../../../../../libs/message-of.ts";
import { Datoms, unpackr } from "./datoms.ts";
import { findList, findMap, findValueEnd, type MsgpackContainer } from "./msgpack-layout.ts";

/** A graph's backup. */
export interface RoamDocument {
  readonly [key: string]: unknown;
  readonly db: { readonly [key: string]: unknown; readonly eavt: Datoms };
}

/** A part of a backup that is read in its own way, with the place behind it. */
interface Part<Value> {
  readonly value: Value;
  readonly end: number;
}

export function decodeMsgpack(bytes: Uint8Array): RoamDocument {
  try {
    // A view of the same memory, not a copy. The offset and length matter where the array is a
    // window into a larger buffer. As `Datoms` keeps this view, the bytes must not change while
    // the document is in use.
    return decodeDocument(Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength));
  } catch (error) {
    throw new Error(`Failed to decode msgpack: ${messageOf(error)}`, { cause: error });
  }
}

function decodeDocument(bytes: Buffer): RoamDocument {
  const map = findMap(bytes, 0);
  if (!map) throw new Error("Invalid msgpack structure: expected object");
  const { db, ...document } = decodeMap(bytes, map, "db", (at) => decodeDatabase(bytes, at)).value;
  if (!db) throw new Error("Invalid msgpack structure: missing db object");
  return { ...document, db };
}

function decodeDatabase(bytes: Buffer, at: number) {
  const map = findMap(bytes, at);
  // A `db` that is no map ends up as a missing one in `decodeDocument`.
  if (!map) return undefined;
  const { value, end } = decodeMap(bytes, map, "eavt", (start) => findDatoms(bytes, start));
  const { eavt, ...database } = value;
  if (!eavt) throw new Error("Invalid msgpack structure: missing db.eavt array");
  return { value: { ...database, eavt }, end };
}

function findDatoms(bytes: Buffer, at: number): Part<Datoms> | undefined {
  const list = findList(bytes, at);
  const value = list && new Datoms(bytes, list);
  return value && { value, end: value.end };
}

/** Decodes all of a map but for one member, nearly the whole backup, which must not be gone through twice. */
function decodeMap<Key extends string, Member>(
  bytes: Buffer,
  { count, start }: MsgpackContainer,
  ownKey: Key,
  readMember: (start: number) => Part<Member> | undefined,
) {
  const members: Record<string, unknown> = {};
  let member: Part<Member> | undefined;
  let at = start;
  for (let index = 0; index < count; index += 1) {
    const keyEnd = findValueEnd(bytes, at);
    const key = String(unpackr.unpack(bytes.subarray(at, keyEnd)));
    if (key === ownKey) member = readMember(keyEnd);
    // Takes the end that the reader found, and passes over the value itself only for other keys or
    // where the reader found nothing. In a map of `a: 1` and `db` at byte 0, `a` stands at 1 and
    // its value at 3, the key `db` at 4, and `readMember` gets 7.
    at = (key === ownKey && member?.end) || findValueEnd(bytes, keyEnd);
    if (key !== ownKey) members[key] = unpackr.unpack(bytes.subarray(keyEnd, at));
  }
  // The member's key is there even if the member wasn't found; callers must check for undefined.
  const value = { ...members, [ownKey]: member?.value };
  return { value: value as Record<string, unknown> & Record<Key, Member | undefined>, end: at };
}

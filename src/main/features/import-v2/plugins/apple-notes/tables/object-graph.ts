/*
 * Reads the protobuf bytes of a table into typed objects, without following the references between
 * them. `parseMergableDataProto` opens two outer messages, and `parseObjectData` reads the objects
 * within, along with the lists of key names, type names and UUIDs that they share. Objects and
 * list items are known by their position alone, so the order of the lists has to stay as stored. A
 * position may lie outside its list, which whoever follows it has to expect.
 */
import { type Fields, type FieldValue, parseFields } from "./wire-format.ts";

/** Refers to a thing by its number, or holds a value. */
export interface ObjectReference {
  /**
   * Under the key `UUIDIndex`, this is a place in `uuidHex`.
   */
  readonly unsignedIntegerValue?: number | undefined;
  readonly stringValue?: string | undefined;
  /** The place of an object among the entries. */
  readonly objectIndex?: number | undefined;
}

export interface DictionaryElement {
  /**
   * Either side may be undefined, so readers check both before they use a pair.
   */
  readonly key: ObjectReference | undefined;
  readonly value: ObjectReference | undefined;
}

export interface Dictionary {
  readonly element: readonly DictionaryElement[];
}

export interface MapEntry {
  /** The place of its name among the key names. */
  readonly key: number | undefined;
  readonly value: ObjectReference | undefined;
}

/**
 * `ordering` has the sequence, in which deleted items may still stand, and the keys of `elements`
 * are the items that are left. Neither is enough alone; `resolveOrderedSet` joins them.
 */
export interface OrderedSet {
  readonly ordering:
    | { readonly array: OrderingArray | undefined; readonly contents: Dictionary | undefined }
    | undefined;
  readonly elements: Dictionary | undefined;
}

export interface OrderingArray {
  /**
   * In lowercase hex like `uuidHex`, so that the two can be compared as strings. Empty for an item
   * without a UUID.
   */
  readonly attachment: readonly { readonly uuid: string }[];
}

export interface StoredText {
  readonly noteText: string;
  /** The same text with its formatting, as the body of a note has it. */
  readonly body: Uint8Array;
}

/** An object of the graph. One of these fields tells what kind it is. */
export interface Entry {
  readonly registerLatest?: { readonly contents: ObjectReference | undefined } | undefined;
  readonly dictionary?: Dictionary | undefined;
  readonly note?: StoredText | undefined;
  readonly customMap?:
    | { readonly type: number | undefined; readonly mapEntry: readonly MapEntry[] }
    | undefined;
  readonly orderedSet?: OrderedSet | undefined;
}

/** All that Notes stores of a thing that several devices may change at a time, such as a table. */
export interface ObjectData {
  readonly entry: readonly Entry[];
  readonly keyItem: readonly string[];
  readonly typeItem: readonly string[];
  readonly uuidHex: readonly string[];
}

/**
 * The field numbers by which an object shows its kind. A further kind needs a number here, a field
 * in `Entry` and a reader in `parseEntry`.
 */
const ENTRY_FIELDS = { registerLatest: 1, dictionary: 6, note: 10, customMap: 13, orderedSet: 16 } as const;

/** Nothing when the document holds no objects. */
export function parseMergableDataProto(bytes: Buffer): ObjectData | undefined {
  // Field 2 of the document holds the object, and field 3 of that its data. If either is missing,
  // the result is undefined.
  return readRecord(parseFields(bytes), 2, (object) => readRecord(object, 3, parseObjectData));
}

export function parseObjectData(fields: Fields): ObjectData {
  // Repeated fields keep the order in which they appear: the first field 4 becomes `keyItem[0]`,
  // which a key of 0 refers to.
  const texts = (field: number) => bytesIn(fields, field).map((bytes) => bytes.toString("utf8"));
  return {
    entry: bytesIn(fields, 3).map((bytes) => parseEntry(parseFields(bytes))),
    keyItem: texts(4),
    typeItem: texts(5),
    uuidHex: bytesIn(fields, 6).map((bytes) => bytes.toString("hex")),
  };
}

/**
 * Tries each known kind, and leaves undefined those whose field is absent. An object of an unknown
 * kind still gives an entry, which keeps the places of those after it.
 */
export function parseEntry(fields: Fields): Entry {
  return {
    registerLatest: readRecord(fields, ENTRY_FIELDS.registerLatest, (register) => ({
      contents: readRecord(register, 2, parseObjectID),
    })),
    dictionary: readRecord(fields, ENTRY_FIELDS.dictionary, parseDictionary),
    note: parseNote(fields.get(ENTRY_FIELDS.note)?.[0]),
    customMap: readRecord(fields, ENTRY_FIELDS.customMap, (map) => ({
      type: numberIn(map, 1),
      mapEntry: recordsIn(map, 3, (entry) => ({
        key: numberIn(entry, 1),
        value: readRecord(entry, 2, parseObjectID),
      })),
    })),
    orderedSet: readRecord(fields, ENTRY_FIELDS.orderedSet, (set) => ({
      ordering: readRecord(set, 1, (ordering) => ({
        array: readRecord(ordering, 1, parseOrderingArray),
        contents: readRecord(ordering, 2, parseDictionary),
      })),
      elements: readRecord(set, 2, parseDictionary),
    })),
  };
}

/**
 * An absent number stays undefined and doesn't become 0, the usual default of protobuf, since 0 is
 * the place of the first object.
 */
export function parseObjectID(fields: Fields): ObjectReference {
  return {
    unsignedIntegerValue: numberIn(fields, 2),
    stringValue: bytesIn(fields, 4)[0]?.toString("utf8"),
    objectIndex: numberIn(fields, 6),
  };
}

export function parseOrderingArray(fields: Fields): OrderingArray {
  return {
    attachment: recordsIn(fields, 2, (item) => ({ uuid: bytesIn(item, 2)[0]?.toString("hex") ?? "" })),
  };
}

/**
 * Takes the raw value and not a parsed record, because the whole message is kept as `body`. A
 * message without text gives an empty `noteText`.
 */
function parseNote(value: FieldValue | undefined): StoredText | undefined {
  if (!value || !("bytes" in value)) return undefined;
  const [text] = bytesIn(parseFields(value.bytes), 2);
  return { noteText: text?.toString("utf8") ?? "", body: value.bytes };
}

function parseDictionary(fields: Fields): Dictionary {
  return {
    element: recordsIn(fields, 1, (element) => ({
      key: readRecord(element, 1, parseObjectID),
      value: readRecord(element, 2, parseObjectID),
    })),
  };
}

function recordsIn<Record>(fields: Fields, field: number, parse: (fields: Fields) => Record): Record[] {
  return bytesIn(fields, field).map((bytes) => parse(parseFields(bytes)));
}

/** Of a field that is there several times, the first counts. */
function readRecord<Record>(
  fields: Fields,
  field: number,
  parse: (fields: Fields) => Record,
): Record | undefined {
  // A number in place of a record gives undefined. An empty record is still parsed, into one
  // without fields.
  const value = fields.get(field)?.[0];
  return value && "bytes" in value ? parse(parseFields(value.bytes)) : undefined;
}

function bytesIn(fields: Fields, field: number): Buffer[] {
  // Values that were read as numbers are left out. A Buffer is no array, so `flatMap` adds it
  // whole and not byte by byte.
  return (fields.get(field) ?? []).flatMap((value) => ("bytes" in value ? value.bytes : []));
}

function numberIn(fields: Fields, field: number): number | undefined {
  const value = fields.get(field)?.[0];
  // The test is on the object around the number, so 0 is returned as 0.
  return value && "num" in value ? value.num : undefined;
}

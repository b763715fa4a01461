import { messageOf } from "../../../../../libs/message-of.ts";
import { openDebugLog } from "./debug-log.ts";

/** One half of an attribute: its key, or its value. */
export interface TransitTuple {
  readonly childUid: string;
  readonly keyUid: string;
  readonly value: string;
}

/** What a block such as "Author:: [[Ann]]" says of the page or block that it belongs to. */
export interface RoamAttribute {
  readonly attributeBlockUid: string;
  /** Of the page that names the attribute. */
  readonly attributeKeyUid: string;
  readonly attributeValue: string;
  /** Of the page or block that is the value. */
  readonly attributeValueRef?: string;
}

/** Where transit writes a word again, it writes only the number of its first mention. */
const SOURCE = "^1";
const UID = "^2";
const VALUE = "^3";
const MAP = "^ ";

const debug = openDebugLog("DEBUG_TRANSIT", "[Transit Debug]:");

export function parseTransitString(text: string): TransitTuple[] {
  try {
    if (typeof text !== "string" || !text)
      throw new Error("Invalid input: content must be a non-empty string");
    const parsed: unknown = JSON.parse(text.trim());
    const [tag, set] = Array.isArray(parsed) ? parsed : [];
    if (tag !== "~#set" || !Array.isArray(set)) {
      throw new Error('Invalid transit format: expected ["~#set", [...]]');
    }
    const tuples = set.filter(Array.isArray).flatMap((item) => item.slice(1).flatMap(readTuple));
    debug?.(`Parsed ${tuples.length} tuples`);
    return tuples;
  } catch (error) {
    throw new Error(`Failed to parse transit string: ${messageOf(error)}`, { cause: error });
  }
}

function readTuple(map: unknown): TransitTuple[] {
  if (!Array.isArray(map) || map[0] !== MAP) return [];
  const memberOf = (key: string): unknown => {
    const at = map.findIndex((item, index) => index % 2 === 1 && item === key);
    return at < 0 ? undefined : map[at + 1];
  };
  const childUid = readUid(memberOf(SOURCE));
  const value = memberOf(VALUE);
  const keyUid = readUid(value);
  const text = typeof value === "string" ? value.trim() : undefined;
  if (!childUid || (keyUid === undefined && text === undefined)) return [];
  return [{ childUid, keyUid: keyUid ?? "", value: text ?? keyUid ?? "" }];
}

function readUid(value: unknown): string | undefined {
  return Array.isArray(value) && value[0] === UID && typeof value[1] === "string" ? value[1] : undefined;
}

/** Joins the halves. The key comes first, unless both or none of them refer to something. */
export function transformTuples(tuples: readonly TransitTuple[]): RoamAttribute[] {
  // An attribute with several values repeats its key for each of them.
  const halves = new Map(tuples.map((tuple) => [JSON.stringify(tuple), tuple])).values();
  return [...Map.groupBy(halves, ({ childUid }) => childUid)].flatMap(([attributeBlockUid, group]) => {
    const [key, value] = group.toSorted((one, other) => Number(!one.keyUid) - Number(!other.keyUid));
    if (group.length !== 2 || !key || !value) {
      debug?.(`Expected 2 entries for childUid ${attributeBlockUid}, found ${group.length}`);
      return [];
    }
    return {
      attributeBlockUid,
      attributeKeyUid: key.keyUid,
      attributeValue: value.value,
      ...(value.keyUid && { attributeValueRef: value.keyUid }),
    };
  });
}

/*
 * Reduces an unknown input to its kind, its sorted key names, its size in bytes, a count and
 * digests. Values under options and blockIds enter only as hashes, while the names of keys stay
 * readable.
 */
import { isRecord } from "../../../../../../shared/values.ts";
import { canonicalJson } from "../canonical-json.ts";
import { digestOf } from "../digest.ts";

/** What an action was asked, by its form alone. */
export function summarizeActionInput(input: unknown) {
  // Input of any other form counts as a record without members, so the steps below need no checks
  // of their own.
  const members = isRecord(input) ? input : {};
  const options = isRecord(members.options) ? members.options : {};
  const blockIds: readonly unknown[] = Array.isArray(members.blockIds) ? members.blockIds : [];
  // Sorted, so that the order in which options were set doesn't show. Without options, optionsHash
  // is null.
  const optionKeys = Object.keys(options).sort();
  return {
    inputKind: kindOf(input),
    inputKeys: Object.keys(members).sort(),
    inputByteLength: Buffer.byteLength(canonicalJson(input)),
    selectedBlockCount: blockIds.length,
    selectedBlockIdsHash: digestOf(canonicalJson(blockIds)),
    optionKeys,
    optionsHash: optionKeys.length > 0 ? digestOf(canonicalJson(options)) : null,
  };
}

function kindOf(input: unknown): "null" | "array" | "object" | "scalar" {
  // Comes first because typeof null is "object" in JavaScript.
  if (input === null) return "null";
  if (Array.isArray(input)) return "array";
  return isRecord(input) ? "object" : "scalar";
}

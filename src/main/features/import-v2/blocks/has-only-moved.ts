import { isDeepStrictEqual } from "node:util";
import { isRecord, parseRecord } from "../../../libs/parse-record.ts";
import type { PropertyChange } from "../framework/property-change.ts";

/** Where a mail lies in its archive. That changes with each mail that comes before it, and with the archive's name. */
export const PLACE_IN_ARCHIVE = ["sourceArchiveRef", "sourceOffset", "sourceByteRange"] as const;

/** Whether all that is new of a block is its place in the archive, which tells a person nothing. */
export function hasOnlyMoved([change, ...others]: readonly PropertyChange[]): boolean {
  if (change?.property !== "metadata" || others.length > 0) return false;
  const { oldValue, newValue } = change;
  if (!String(newValue).includes('"sourceByteRange"')) return false;
  return isDeepStrictEqual(withoutPlace(oldValue), withoutPlace(newValue));
}

function withoutPlace(metadata: unknown) {
  const record = parseRecord(String(metadata));
  const original = record?.original;
  if (isRecord(original)) for (const name of PLACE_IN_ARCHIVE) delete original[name];
  return record;
}

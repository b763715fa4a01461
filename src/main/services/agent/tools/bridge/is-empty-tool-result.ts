/*
 * Tells whether a tool result holds nothing, judging by null, empty arrays and records, and a set
 * of usual names for lists.
 */
import { isRecord } from "../../../../../../shared/values.ts";

const LISTS = ["hits", "items", "records", "blocks", "data", "results"];

/** Whether an action has found nothing. */
export function isEmptyToolResult(value: unknown): boolean {
  if (value === null || value === undefined) return true;
  if (Array.isArray(value)) return value.length === 0;
  if (!isRecord(value)) return false;
  if (Object.keys(value).length === 0) return true;
  // With items [1] and data [] the result is not empty; with just a total of 0 there is no known
  // list to judge by, so it is not empty either.
  const lists = LISTS.filter((name) => name in value).map((name) => value[name]);
  return lists.length > 0 && lists.every(isNothing);
}

function isNothing(value: unknown): boolean {
  return value === null || value === undefined || (Array.isArray(value) && value.length === 0);
}

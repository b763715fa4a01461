import type { PlainRecord } from "../../../../../shared/values.ts";
import { keepOnlyIds } from "../../../libs/keep-only-ids.ts";

/** What old receipts of upkeep are found by. */
const OF_UPKEEP: ReadonlySet<string> = new Set(["_triggeredBy", "_taskId", "success"]);
/** What things are called. The history goes on naming them when they are gone. */
const NAME = /(?:^n|N)ame(?:Prefix)?$|(?:^p|P)ath$/;
/** Tells whether anything came of it. */
const OUTCOME: ReadonlySet<string> = new Set(["status", "reparsed"]);

/**
 * For receipts of calls that belong to no conversation: nothing would delete their texts. What was read leaves only ids. Of
 * a change, the history also tells how things were called and whether it was made.
 */
export function leaveOutTexts(value: unknown, isChange: boolean): unknown {
  return keepOnlyIds(value, isChange ? findToldOfChange : findToldOfUpkeep);
}

function findToldOfUpkeep(name: string, member: unknown): unknown {
  return OF_UPKEEP.has(name) && typeof member !== "object" ? member : undefined;
}

function findToldOfChange(name: string, member: unknown, record: PlainRecord): unknown {
  if (typeof member === "boolean") return member;
  // Some say only by these that they have changed nothing.
  if (Array.isArray(member) && member.length === 0) return member;
  if (name === "error") return member && "[REDACTED]";
  if (typeof member === "object") return undefined;
  // Only the history knows what a source was described as before.
  const isFormerDescription = "oldDescription" in record && /description$/i.test(name);
  const isTold = isFormerDescription || OUTCOME.has(name) || NAME.test(name);
  return isTold ? member : findToldOfUpkeep(name, member);
}

import { isRecord, type PlainRecord } from "../../../../../../shared/values.ts";
import { explainUndoneChange } from "../../../action-registry/explain-undone-change.ts";

/** Whether an action that may change something has, by what it has answered. */
export function hasChangedSomething(outputs: PlainRecord): boolean {
  if (explainUndoneChange({ sideEffectClass: "write" }, outputs) !== undefined) return false;
  const { augmentedBlocks, jobId, reparsed, wasKnown } = outputs;
  // Long work is answered before it is done.
  if (typeof jobId === "string") return true;
  if (reparsed === 0 || wasKnown === false) return false;
  const { oldName, newName, oldDescription, description } = outputs;
  if (typeof oldName === "string" && oldName === newName) return false;
  if (typeof oldDescription === "string" && oldDescription === description) return false;
  return !Array.isArray(augmentedBlocks) || augmentedBlocks.some(hasText);
}

/** Whether an entry got a text that was asked for. */
export const hasText = (entry: unknown): entry is PlainRecord =>
  isRecord(entry) &&
  Number(entry.augmentationBlockId) > 0 &&
  !/^(?:skipped|failed)$/.test(String(entry.status));

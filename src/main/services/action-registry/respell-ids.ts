import { recordOf } from "../../../../shared/values.ts";
import type { ActionIssue } from "./action-result.ts";

export const isNameOfId = (name: string): boolean => /ids?$/i.test(name);

/**
 * Agents give an id as they have read it, as a number or as a text. Gives the same input with each of them as the action
 * takes it, by what was wrong with them.
 */
export function respellIds(input: unknown, issues: readonly ActionIssue[]): unknown {
  return issues.reduce((spelled, issue) => {
    const name = issue.path.findLast((key) => typeof key === "string") ?? "";
    return isNameOfId(name) ? respell(spelled, issue.path, recordOf(issue).expected) : spelled;
  }, input);
}

function respell(value: unknown, [key, ...path]: readonly PropertyKey[], expected: unknown): unknown {
  if (key === undefined) {
    if (expected === "string" && typeof value === "number") return String(value);
    return expected === "number" && typeof value === "string" && /^\d+$/.test(value) ? Number(value) : value;
  }
  if (Array.isArray(value)) return value.with(Number(key), respell(value[Number(key)], path, expected));
  const record = recordOf(value);
  return { ...record, [key]: respell(record[String(key)], path, expected) };
}

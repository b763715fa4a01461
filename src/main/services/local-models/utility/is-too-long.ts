import type { LocalUtilityResult } from "./local-utility-result.ts";
import { INPUT_TOO_LARGE } from "./worker/utility-task.ts";

const SIZE_FAULTS: ReadonlySet<string> = new Set(["context-too-large", "input-too-large"]);

/** Whether the model takes less at once, and nothing else is in the way. How much it takes is only estimated before. */
export function isTooLong(result: LocalUtilityResult): boolean {
  if (result.ok) return false;
  const { compatibility, error } = result;
  const faults = compatibility?.diagnostics.filter(({ severity }) => severity === "error") ?? [];
  const isOfSize = faults.length > 0 && faults.every(({ code }) => SIZE_FAULTS.has(code));
  return isOfSize || error.message.includes(INPUT_TOO_LARGE);
}

import { isRecord, recordOf } from "../../../../shared/values.ts";
import type { PreparedActionDefinition } from "./prepare-action-definition.ts";

/**
 * Some actions answer that they have changed nothing, and why. For models, that is an error like any other, or they would
 * tell of a success. What reads may well tell of failures that it has found.
 */
export function explainUndoneChange(
  { sideEffectClass }: Pick<PreparedActionDefinition, "sideEffectClass">,
  output: unknown,
): string | undefined {
  if (sideEffectClass === "read" || !isRecord(output)) return undefined;
  const { success, ok, accepted, error, message, reason } = output;
  const verdicts = [success, ok, accepted];
  if (verdicts.includes(false))
    return [error, message, reason].find(isTold) ?? "It could not be done, or only in part";
  // Some tell nothing else than what went wrong.
  return isTold(error) && !verdicts.includes(true) ? error : undefined;
}

/** The reason, and below it whatever else the answer tells: a part may have been done all the same. */
export function tellUndoneChange(reason: string, output: unknown): string {
  const { success, ok, accepted, _meta, ...rest } = recordOf(output);
  const more = Object.entries(rest).filter(([, value]) => value !== undefined && value !== reason);
  return more.length > 0 ? `${reason}\n${JSON.stringify(Object.fromEntries(more))}` : reason;
}

const isTold = (text: unknown): text is string => typeof text === "string" && text !== "";

import { isRecord } from "../../../../../../shared/values.ts";
import type { PreparedActionDefinition } from "../../../action-registry/prepare-action-definition.ts";

/** Some actions answer that they have changed nothing, and why. What reads may well tell of failures that it has found. */
export function explainUndoneChange(
  { sideEffectClass }: Pick<PreparedActionDefinition, "sideEffectClass">,
  output: unknown,
): string | undefined {
  if (sideEffectClass === "read" || !isRecord(output)) return undefined;
  const { success, error, accepted, ok, message } = output;
  if ((accepted === false || ok === false) && typeof message === "string") return message;
  if (typeof error === "string" && error !== "" && success !== true) return error;
  return success === false ? "It could not be done" : undefined;
}

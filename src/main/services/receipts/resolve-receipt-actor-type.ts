import type { ExecutionContext } from "../../database/context/execution-context.ts";
import { isActorType } from "../action-registry/is-actor-type.ts";
import type { CallerHint } from "./caller-hint.ts";
import type { ReceiptActorType } from "./invocation-receipt.ts";
import { ReceiptConstructionError } from "./receipt-construction-error.ts";

/** Who counts as having acted. What undoes a failed run is nobody's own decision. */
export function resolveReceiptActorType(
  { type }: Pick<ExecutionContext, "type">,
  callerHint: CallerHint,
): ReceiptActorType {
  if (callerHint === "compensation-runner") return "system";
  if (isActorType(type)) return type;
  throw new ReceiptConstructionError(
    `Unknown ExecutionContext.type '${type}' for callerHint '${callerHint}' — fail-closed per U-B7 actor-type taxonomy`,
    "<unknown-action>",
  );
}

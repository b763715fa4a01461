import type { SideEffectClass } from "../../../../shared/actions/action-capabilities.ts";
import type { ExecutionContext } from "../../database/context/execution-context.ts";

/** Whether the user has allowed an agent this action for good. A grant for writing never covers destroying. */
export function isAutonomyAutoApproved(
  autonomyMemory: ExecutionContext["autonomyMemory"],
  actionId: string,
  sideEffectClass: SideEffectClass,
): boolean {
  return autonomyMemory?.[actionId]?.sideEffectClass === sideEffectClass;
}

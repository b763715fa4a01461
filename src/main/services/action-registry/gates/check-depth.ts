/*
 * Refuses an invocation that is nested too deeply, and gives the refusal its error, its reason and
 * its log entry in one go.
 */
import type { ActionInvocationContext } from "../action-definition.ts";
import type { Refusal } from "../refusal.ts";

const MAX_DEPTH = 8;

/** Actions that call each other in a circle come to an end here. */
export function checkDepth(
  actionId: string,
  { depth, executionId }: Pick<ActionInvocationContext, "depth" | "executionId">,
): Refusal | undefined {
  // A depth of 7 still passes, and 8 is the first to be refused.
  if (depth < MAX_DEPTH) return undefined;
  return {
    error: {
      type: "max-depth-exceeded",
      message: `Maximum action call depth (${MAX_DEPTH}) exceeded for '${actionId}'`,
      depth,
    },
    gate: "depth",
    reason: { kind: "depth-exceeded", details: { depth, maxDepth: MAX_DEPTH } },
    log: { level: "error", message: `Max depth exceeded: ${actionId}`, attributes: { executionId, depth } },
  };
}

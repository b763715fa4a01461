import type { SerializedContext } from "../../../../../shared/agent/error-notification.ts";
import type { ExecutionContext } from "../../../database/context/execution-context.ts";

/** Who acts, as it is stored beside what they asked or answered. */
export function serializeContext(context: ExecutionContext): SerializedContext {
  const { id: contextId, actorId, type: actorType, agent, plugin } = context;
  const actorName = agent?.name ?? plugin?.name;
  return {
    contextId,
    actorId,
    actorType,
    ...(actorName && { actorName }),
    ...(agent && { ownerId: agent.parentUserId, trustLevel: agent.trustLevel }),
  };
}

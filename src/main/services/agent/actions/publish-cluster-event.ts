import { HybridSearchEventType } from "../../../../../shared/channels/embeddings.ts";
import { createBusEvent } from "../../../core/event-bus/bus-event.ts";
import type { CentralEventBus } from "../../../core/event-bus/central-event-bus.ts";
import type { SearchClusterDetectedPayload } from "../../search/clusters/search-cluster-detected.ts";

/** Tells that somebody searches for the same thing again and again. */
export function publishClusterEvent(
  eventBus: Pick<CentralEventBus, "publish">,
  payload: SearchClusterDetectedPayload,
): void {
  const { actionInvocationId, agentTurnId } = payload;
  eventBus.publish(
    createBusEvent({
      type: HybridSearchEventType.SEARCH_CLUSTER_DETECTED,
      category: "SYSTEM",
      severity: "info",
      ...(actionInvocationId && { correlationId: actionInvocationId }),
      ...(agentTurnId && { executionId: agentTurnId }),
      metadata: { source: "vault.search.lexical" },
      data: payload,
    }),
  );
}

import { HybridSearchEventType } from "../../../../shared/channels/embeddings.ts";
import { findService } from "../../core/container/find-service.ts";
import { ServiceTokens } from "../../core/container/service-tokens.ts";
import { createBusEvent } from "../../core/event-bus/bus-event.ts";
import type { CentralEventBus } from "../../core/event-bus/central-event-bus.ts";
import { SubSystemBaseClass } from "../../interfaces/SubSystem/base/subsystem-base-class.ts";
import { createNavigationActions } from "../block-navigation/create-navigation-actions.ts";
import type { VaultActionParts } from "../block-navigation/vault-action-parts.ts";
import type { SearchClusterDetectedPayload } from "../search/clusters/search-cluster-detected.ts";
import { createVaultActions } from "../vault-query/create-vault-actions.ts";
import { createHydrationActions } from "../vault-query/hydration/create-hydration-actions.ts";
import { REVERTS_NO_REPARSE } from "../vault-query/reparse/create-revert-reparse-action.ts";
import { createReparseDispatcher } from "../vault-query/reparse/reparse-dispatcher.ts";
import { VaultQueryThreads } from "../vault-query/vault-query-threads.ts";
import type { AgentService } from "./agent-service.ts";

export type AgentParts = Omit<VaultActionParts, "threads">;

/** Offers what the assistant, AI programs outside and the window can do with a vault. */
export class AgentSubSystem extends SubSystemBaseClass implements AgentService {
  readonly #parts: AgentParts;
  readonly #threads: VaultQueryThreads;

  constructor(eventBus: CentralEventBus, parts: AgentParts) {
    super(eventBus, { subsystemName: "agent-subsystem" });
    this.#parts = parts;
    this.#threads = new VaultQueryThreads(parts.dbInfra);
  }

  override async initialize(): Promise<void> {
    await super.initialize();
    const parts = { ...this.#parts, threads: this.#threads };
    this.offerActions([
      ...createVaultActions({
        ...parts,
        publishClusterEvent: (payload) => this.#publishClusterEvent(payload),
        reparseDispatcher: createReparseDispatcher(findImports),
        revertReparseHandler: REVERTS_NO_REPARSE,
      }),
      ...createNavigationActions(parts),
      ...createHydrationActions(parts),
    ]);
  }

  override async cleanup(): Promise<void> {
    await this.#threads.shutdown();
    await super.cleanup();
  }

  #publishClusterEvent(payload: SearchClusterDetectedPayload): void {
    const { actionInvocationId, agentTurnId } = payload;
    this.eventBus.publish(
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
}

function findImports() {
  const imports = findService(ServiceTokens.ImportV2Subsystem);
  if (!imports) throw new Error("Imports are not available");
  return imports;
}

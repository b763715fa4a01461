import type { ExternalAgentEventType } from "../../../../../shared/agent/external-agent-event-type.ts";
import type { CentralEventBus } from "../../../core/event-bus/central-event-bus.ts";
import type { ExecutionContextService } from "../../../database/context/execution-context-service.ts";
import type { ActionRegistry } from "../../action-registry/action-registry.ts";
import type { AgentSubSystem } from "../../agent/agent-subsystem.ts";
import type { ExternalRuntimeConsentStore } from "../consent/external-runtime-consent-store.ts";
import type { ProviderInstanceStore } from "../instances/provider-instance-store.ts";
import type { RuntimeProbes } from "../probes/runtime-probes.ts";
import type { ExternalRuntimeAdapterRegistry } from "../runtime/external-runtime-adapter-registry.ts";

/** What answers of programs outside need of the application. */
export interface ExternalTurnServices {
  readonly eventBus: CentralEventBus;
  readonly contextService: Pick<ExecutionContextService, "getActiveUserContext" | "getAgentContext">;
  readonly actions: ActionRegistry;
  /** The assistant in whose place a program answers. It can be replaced by a new one. */
  readonly getAgent: () => AgentSubSystem;
  /** How long a program may take to say that it is ready. */
  readonly startTurnProbeTimeoutMs?: number | undefined;
}

export interface ExternalTurnsParts extends ExternalTurnServices {
  readonly instances: ProviderInstanceStore;
  readonly consents: ExternalRuntimeConsentStore;
  readonly probes: RuntimeProbes;
  readonly adapters: ExternalRuntimeAdapterRegistry;
  readonly publish: (type: ExternalAgentEventType, data: object, executionId: string) => void;
}

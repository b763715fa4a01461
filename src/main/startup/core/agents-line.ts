/*
 * Describes how the agent subsystem is made, without making it. Importing this only fetches the
 * shared container.
 */
import { DIContainer } from "../../core/container/di-container.ts";
import { ServiceTokens } from "../../core/container/service-tokens.ts";
import { AgentSubSystem } from "../../services/agent/agent-subsystem.ts";
import type { SubsystemLine } from "./subsystem-line.ts";

const container = DIContainer.getInstance();

/** The largest of all, and nothing that the first window paints needs it. */
export const AGENTS: SubsystemLine = {
  name: "AgentSubSystem",
  token: ServiceTokens.AgentService,
  // The event bus, context and database infrastructure are resolved when this is called, so they
  // must be bound by then, not when the module loads.
  create: () =>
    new AgentSubSystem(container.resolve(ServiceTokens.CentralEventBus), {
      contextService: container.resolve(ServiceTokens.ContextInfra).contextService,
      dbInfra: container.resolve(ServiceTokens.DatabaseInfra),
    }),
};

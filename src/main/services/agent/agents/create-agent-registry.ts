import type { CentralEventBus } from "../../../core/event-bus/central-event-bus.ts";
import { createSystemDatabaseAPI } from "../../../database/create-system-database-api.ts";
import { ErrorNotificationManager } from "../errors/error-notification-manager.ts";
import { createPolicyEngine } from "../policy/create-policy-engine.ts";
import type { ToolRateLimitPolicy } from "../policy/tool-rate-limit-policy.ts";
import { createProviderManager } from "../providers/create-provider-manager.ts";
import { createWorkflows } from "../workflows/create-workflows.ts";
import { AgentRegistry } from "./agent-registry.ts";
import { AgentStorage } from "./agent-storage.ts";

/** The agents over the application's own services. */
export async function createAgentRegistry(
  eventBus: CentralEventBus,
  rateLimit: ToolRateLimitPolicy,
  announceSending: (provider: string) => void,
): Promise<AgentRegistry> {
  const providers = await createProviderManager(announceSending);
  const registry = new AgentRegistry({
    providers,
    policies: createPolicyEngine(rateLimit),
    notifications: new ErrorNotificationManager({ eventBus }),
    storage: new AgentStorage(createSystemDatabaseAPI()),
    workflows: createWorkflows(providers),
  });
  await registry.initialize();
  return registry;
}

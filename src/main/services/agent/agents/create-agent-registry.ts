import type { CentralEventBus } from "../../../core/event-bus/central-event-bus.ts";
import { createSystemDatabaseAPI } from "../../../database/create-system-database-api.ts";
import { ErrorNotificationManager } from "../errors/error-notification-manager.ts";
import { createProviderManager } from "../providers/create-provider-manager.ts";
import { AgentRegistry } from "./agent-registry.ts";
import { AgentStorage } from "./agent-storage.ts";

/** The agents over the application's own services. */
export async function createAgentRegistry(eventBus: CentralEventBus): Promise<AgentRegistry> {
  const registry = new AgentRegistry({
    providers: await createProviderManager(),
    notifications: new ErrorNotificationManager({ eventBus }),
    storage: new AgentStorage(createSystemDatabaseAPI()),
  });
  await registry.initialize();
  return registry;
}

import type { DIContainer } from "../../core/container/di-container.ts";
import { ServiceTokens } from "../../core/container/service-tokens.ts";
import { getPlatformShell } from "../../core/platform/platform-shell.ts";
import { createSystemDatabaseAPI } from "../../database/create-system-database-api.ts";
import { AgentStorage } from "../../services/agent/agents/agent-storage.ts";
import { Attention } from "../../window/attention/attention.ts";
import { MAIN_WINDOW_NAME } from "../../window/window-create-options.ts";

/** Has the system tell what people miss while another program is in front, until the application ends. */
export function startAttention(container: DIContainer): void {
  const attention = new Attention({
    eventBus: container.resolve(ServiceTokens.CentralEventBus),
    async openLink(link) {
      await container.resolve(ServiceTokens.WindowManager).getOrCreateWindow(MAIN_WINDOW_NAME);
      await container.resolve(ServiceTokens.ProtocolManager).handleProtocolRequest(link);
    },
    findAgentName: async (agentId) =>
      (await new AgentStorage(createSystemDatabaseAPI()).getAgent(agentId))?.name,
  });
  getPlatformShell().application.on("final-quit", () => attention.shutdown());
}

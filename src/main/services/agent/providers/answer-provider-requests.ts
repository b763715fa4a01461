import { AgentIpcChannel } from "../../../../../shared/channels/agent.ts";
import { SettingsEventType } from "../../../../../shared/channels/settings.ts";
import { findService } from "../../../core/container/find-service.ts";
import { ServiceTokens } from "../../../core/container/service-tokens.ts";
import type { AgentSubSystem } from "../agent-subsystem.ts";
import type { AgentRegistry } from "../agents/agent-registry.ts";
import type { ProviderUpkeep } from "./provider-upkeep.ts";

/** Lets the window see and switch the models of this computer, and follows the user's keys and settings. */
export function answerProviderRequests(
  agents: Pick<AgentSubSystem, "onIpcEvent" | "subscribe">,
  providers: ProviderUpkeep<AgentRegistry>,
): void {
  providers.subscribeToSecretEvents((eventType, handler) => agents.subscribe(eventType, handler));
  agents.subscribe(SettingsEventType.FLAGS_CHANGED, ({ changedFlag }: { changedFlag: string }) =>
    providers.followFlag(changedFlag),
  );
  const encryption = findService(ServiceTokens.EncryptionService);
  if (encryption) void providers.followSecureStorage(encryption.whenEncryptionAvailable());
  const { REFRESH_LOCAL_SERVER, GET_LOCAL_SERVER_CONFIG, SET_LOCAL_SERVER_CONFIG, SET_LOCAL_SERVER_ADDRESS } =
    AgentIpcChannel;
  agents.onIpcEvent(REFRESH_LOCAL_SERVER, () => providers.refreshLocalServer());
  agents.onIpcEvent(GET_LOCAL_SERVER_CONFIG, () => providers.getLocalServerConfig());
  agents.onIpcEvent(SET_LOCAL_SERVER_CONFIG, ({ enabled }) => providers.setLocalServerConfig(enabled));
  agents.onIpcEvent(SET_LOCAL_SERVER_ADDRESS, ({ address }) => providers.setLocalServerAddress(address));
}

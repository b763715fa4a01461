import type { ApiClientOptions } from "grammy";
import type { DIContainer } from "../../core/container/di-container.ts";
import { findService } from "../../core/container/find-service.ts";
import { ServiceTokens } from "../../core/container/service-tokens.ts";
import { getPlatformShell } from "../../core/platform/platform-shell.ts";
import { actInActiveVault } from "../../database/vault/act-in-active-vault.ts";
import type { AgentSubSystem } from "../agent/agent-subsystem.ts";
import { getFlagCache } from "../settings/flag-cache.ts";
import { TerminalEngineAdapter } from "./engine/terminal-engine-adapter.ts";
import { TerminalSearchService } from "./search/terminal-search-service.ts";
import { TerminalLog } from "./terminal-log.ts";
import { TerminalModelSource } from "./terminal-model-source.ts";
import { TerminalSettings } from "./terminal-settings.ts";
import { KestruneTerminalSubsystem } from "./terminal-subsystem.ts";

/** The chat bot over the application's own services. */
export function createTerminalSubsystem(container: DIContainer): KestruneTerminalSubsystem {
  const eventBus = container.resolve(ServiceTokens.CentralEventBus);
  const log = new TerminalLog();
  const { logger } = log;
  const settings = new TerminalSettings({
    settings: container.resolve(ServiceTokens.SettingsService),
    secrets: container.resolve(ServiceTokens.SecretStore),
    onChange: (key, value) => subsystem.queueOrSendNotification(key, value),
  });
  const agentEngine = new TerminalEngineAdapter({ eventBus, logger, settings, getAgentSubSystem: getAgents });
  const models = new TerminalModelSource({
    logger,
    getAgents,
    getActiveUserId: () => getFlagCache().getCurrentUserId(),
    getCuratedModels: (userId) =>
      container.resolve(ServiceTokens.ModelCatalogSubsystem).getCuratedModels(userId),
  });
  const search = new TerminalSearchService({
    logger,
    contextService: actInActiveVault(container.resolve(ServiceTokens.ContextInfra).contextService),
    dbInfra: container.resolve(ServiceTokens.DatabaseInfra),
    readers: container.resolve(ServiceTokens.DataGridQuerySubsystem).readers,
  });
  const subsystem = new KestruneTerminalSubsystem(eventBus, {
    externalDeps: { ...settings, logger, agentEngine, models, threads: agentEngine, search },
    findAgents,
    findWindow: () => findService(ServiceTokens.WindowManager)?.getMainWindow(),
    log,
    client: readTestServer(),
  });
  return subsystem;
}

// The assistant can be replaced while a bot runs.
const findAgents = (): AgentSubSystem | undefined =>
  findService(ServiceTokens.AgentService) as AgentSubSystem | undefined;

function getAgents(): AgentSubSystem {
  const agents = findAgents();
  if (!agents) throw new Error("The assistant isn't there");
  return agents;
}

/** End-to-end tests have a server of their own in Telegram's place. An installed application never does. */
function readTestServer(): ApiClientOptions | undefined {
  const { KESTRUNE_E2E: isTest, KESTRUNE_E2E_BOT_API: apiRoot } = process.env;
  return isTest === "1" && apiRoot && !getPlatformShell().application.isPackaged ? { apiRoot } : undefined;
}

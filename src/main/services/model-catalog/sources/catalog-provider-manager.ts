import type { LocalServerReachability } from "../../../../../shared/models/local-server-state.ts";
import { type ModelInfo, OLLAMA_CLOUD } from "../../../../../shared/models/model-info.ts";
import type { DIContainer } from "../../../core/container/di-container.ts";
import { ServiceTokens } from "../../../core/container/service-tokens.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { wait } from "../../../libs/wait.ts";
import { errorNameOf } from "../error-name-of.ts";

/** What the catalogue reads of the registered providers. */
export interface CatalogProviderManager {
  hasProvider(providerKey: string): boolean;
  getAllProviders(): ReadonlyMap<string, { readonly models?: readonly ModelInfo[] | undefined }>;
  getLocalServerReachability(): LocalServerReachability | undefined;
  refreshLocalServerModels(): Promise<LocalServerReachability>;
}

export interface LocalCatalogSnapshot {
  readonly localGemmaAvailable: boolean;
  readonly localServerReachable: boolean;
  readonly localServerProviderId?: string;
  readonly localServerModelIds: readonly string[];
  /** Those that the same server passes on. */
  readonly ollamaCloudModelIds: readonly string[];
}

export type ServiceContainer = Pick<DIContainer, "hasBinding" | "resolve">;

const LOCAL_SERVER_KEY = "local-server";

const LONGEST_WAKING_MS = 3_000;

const logger = OTelLoggerFactory.getLogger("kestrune.services.model-catalog");

/**
 * Undefined until the assistant is ready. It gets ready for whoever looks. Most often that takes a moment, without which a
 * person would read that there is no model; where it takes longer, the catalogue is made anew then.
 */
export async function resolveCatalogProviderManager(
  container: ServiceContainer,
): Promise<CatalogProviderManager | undefined> {
  try {
    if (!container.hasBinding(ServiceTokens.AgentService)) return undefined;
    const agent = container.resolve(ServiceTokens.AgentService);
    await Promise.race([agent.wakeProviders?.(), wait(LONGEST_WAKING_MS)]);
    return agent.getProviderManager?.() ?? agent.engine?.getProviderManager?.();
  } catch (error) {
    logger.debug("ProviderManager unavailable for model-catalog internal-local source", {
      errorName: errorNameOf(error),
    });
    return undefined;
  }
}

export function readLocalCatalogSnapshot(
  providers: CatalogProviderManager | undefined,
): LocalCatalogSnapshot {
  const reachability = providers?.getLocalServerReachability();
  const idsOf = (providerKey: string) =>
    (reachability?.reachable &&
      providers
        ?.getAllProviders()
        .get(providerKey)
        ?.models?.map(({ id }) => id)) ||
    [];
  return {
    localGemmaAvailable: providers?.hasProvider("local-gemma") ?? false,
    localServerReachable: reachability?.reachable ?? false,
    ...(reachability?.providerId && { localServerProviderId: LOCAL_SERVER_KEY }),
    localServerModelIds: idsOf(LOCAL_SERVER_KEY),
    ollamaCloudModelIds: idsOf(OLLAMA_CLOUD),
  };
}

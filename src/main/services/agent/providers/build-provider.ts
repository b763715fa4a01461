import { type ModelInfo, OLLAMA_CLOUD } from "../../../../../shared/models/model-info.ts";
import { createLocalServerModelFactory } from "../../local-models/server/create-local-server-model-factory.ts";
import { LocalServerRequestScheduler } from "../../local-models/server/local-server-request-scheduler.ts";
import type { LocalServerSchedulerPolicy } from "../../local-models/server/local-server-scheduler-policy.ts";
import { normalizeLocalServerBaseUrl } from "../../local-models/server/normalize-local-server-base-url.ts";
import { toLocalServerModelInfo } from "../../local-models/server/to-local-server-model-info.ts";
import type { LocalServerConnectionConfig } from "./local-server-locator.ts";
import type { ProviderConfig } from "./provider-config.ts";
import type { ProviderInstance } from "./provider-instance.ts";

export interface LocalServerRegistration {
  readonly providerKey: string;
  /** The server's own name. */
  readonly providerId: string;
  readonly baseUrl: string | undefined;
  readonly models: readonly ModelInfo[];
  readonly apiKey?: string | undefined;
  /** For a server that takes one request at a time. */
  readonly schedulerPolicy?: LocalServerSchedulerPolicy | undefined;
}

export interface BuiltProvider {
  readonly config: ProviderConfig;
  readonly instance: ProviderInstance;
}

export const LOCAL_SERVER_KEY = "local-server";

/** Under which the models of one server are registered: by where they run. */
export const SERVER_KEYS = [LOCAL_SERVER_KEY, OLLAMA_CLOUD] as const;

export async function buildLocalServerProvider(
  registration: LocalServerRegistration,
): Promise<BuiltProvider> {
  const { providerKey, providerId, models, apiKey, schedulerPolicy } = registration;
  const baseUrl = normalizeLocalServerBaseUrl({
    value: registration.baseUrl ?? "",
    label: `${providerKey}.baseUrl`,
  });
  if (!baseUrl) throw new Error("local-server provider registration requires a baseUrl");
  const instance = await createLocalServerModelFactory({
    providerId,
    baseUrl,
    apiKey,
    ...(schedulerPolicy && {
      scheduler: new LocalServerRequestScheduler(schedulerPolicy),
      requestTimeoutMs: schedulerPolicy.requestTimeoutMs,
    }),
  });
  const config = {
    id: providerKey,
    type: providerKey === OLLAMA_CLOUD ? OLLAMA_CLOUD : "local-server",
    baseUrl,
    models,
    ...(apiKey && { apiKey }),
  } as const;
  return { config, instance };
}

/** How a server that was found is registered. Those of its models that run elsewhere are another provider's. */
export function registrationsOf(server: LocalServerConnectionConfig): readonly LocalServerRegistration[] {
  const { providerId, baseUrl, apiKey, modelIds } = server;
  const managed = server.source === "managed" ? server : undefined;
  const models = modelIds.map((modelId) =>
    toLocalServerModelInfo({
      modelId,
      providerId,
      maxOutput: managed?.maxOutput,
      capabilities: managed?.capabilities,
      ...(server.source === "managed"
        ? { contextWindow: server.contextWindow }
        : {
            contextWindow: server.contextWindowsByModelId.get(modelId),
            isInCloud: server.cloudModelIds.has(modelId),
          }),
    }),
  );
  const schedulerPolicy = managed?.schedulerPolicy;
  return SERVER_KEYS.flatMap((providerKey) => {
    const own = models.filter(({ provider }) => provider === providerKey);
    return own.length > 0 ? { providerKey, providerId, baseUrl, models: own, apiKey, schedulerPolicy } : [];
  });
}

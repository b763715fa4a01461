import { wait } from "../../../../libs/wait.ts";
import type { ResolvedAgent } from "../../agents/resolved-agent.ts";
import type { ProviderManager } from "../../providers/provider-manager.ts";
import { type ResolvedRunModel, resolveRunModel } from "../../runs/resolve-run-model.ts";
import type { ChatRunnerParts } from "./chat-runner-parts.ts";

export interface WantedModel {
  readonly modelId?: string | undefined;
  readonly providerId?: string | undefined;
}

// Somebody who never unlocks their keys must not hold up all other chats.
const LONGEST_WAIT_MS = 2 * 60_000;

/** The model that answers. A chat that goes on after a start waits for its provider's key, which is locked away then. */
export async function prepareRunModel(
  { registry, whenSecretsOpen }: Pick<ChatRunnerParts, "registry" | "whenSecretsOpen">,
  agent: ResolvedAgent,
  wanted: WantedModel,
  signal: AbortSignal,
): Promise<ResolvedRunModel> {
  const providers = registry.getProviderManager();
  await providers.ensureProvidersInitialized();
  const { modelId, providerId } = splitPickedModel(wanted, agent);
  if (providerId !== undefined) {
    if (needsSecrets(providers, providerId)) {
      await waitAtMost(LONGEST_WAIT_MS, whenSecretsOpen(), signal);
      await providers.ensureProvidersInitialized();
    }
    if (providers.hasProvider(providerId)) providers.admitPickedModel(providerId, modelId);
  }
  return resolveRunModel(providers, agent, wanted.modelId, wanted.providerId);
}

/** Whether the model can't be reached until the user unlocks the keys. */
export async function needsLockedKey(
  providers: ProviderManager,
  agent: ResolvedAgent,
  wanted: WantedModel,
): Promise<boolean> {
  await providers.ensureProvidersInitialized();
  const { providerId } = splitPickedModel(wanted, agent);
  return providerId !== undefined && needsSecrets(providers, providerId);
}

function splitPickedModel({ modelId, providerId }: WantedModel, { config }: ResolvedAgent) {
  const picked = modelId ?? config.model;
  const [, prefix, ownId = picked] = /^([^/]+)\/(.+)$/s.exec(picked) ?? [];
  return providerId === undefined || providerId === prefix
    ? { modelId: ownId, providerId: prefix }
    : { modelId: picked, providerId };
}

function needsSecrets(providers: ProviderManager, providerId: string): boolean {
  return providers.getProviderAvailability().get(providerId)?.runtimeState === "needs-secure-storage";
}

async function waitAtMost(timeMs: number, event: Promise<void>, signal: AbortSignal): Promise<void> {
  const settled = new AbortController();
  try {
    await Promise.race([event, wait(timeMs, AbortSignal.any([signal, settled.signal]))]);
  } finally {
    settled.abort();
  }
}

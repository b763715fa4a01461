import { getStaticModelInfo } from "../../../../../shared/models/static-models.ts";
import type { AgentRegistry } from "../agents/agent-registry.ts";
import { isModelBuiltIn } from "../agents/is-model-built-in.ts";
import type { ResolvedAgent } from "../agents/resolved-agent.ts";
import { ModelOutOfReachError } from "../errors/model-out-of-reach-error.ts";
import type { ThreadMetadata } from "../memory/threads/agent-thread.ts";
import type { ProviderManager } from "../providers/provider-manager.ts";
import { admitNamedModel } from "./admit-named-model.ts";
import { type Answerer, findAnswerer } from "./find-answerer.ts";
import { lookForModelServer } from "./look-for-model-server.ts";
import {
  nameRunModel,
  type ResolvedRunModel,
  resolveRunModel,
  splitQualifiedModelId,
} from "./resolve-run-model.ts";
import { toCalledModel } from "./to-called-model.ts";

export interface WantedModel {
  readonly modelId?: string | undefined;
  readonly providerId?: string | undefined;
  /** What is kept with the conversation, where that has a say. */
  readonly conversation?: ThreadMetadata | undefined;
}

export type NamedModel = WantedModel & { readonly modelId: string };

/** Has the model ready to be asked. One of a model server is loaded for that, so that it is known how much it takes. */
export async function prepareRunModel(
  registry: AgentRegistry,
  agent: ResolvedAgent,
  wanted?: WantedModel,
  signal?: AbortSignal,
): Promise<ResolvedRunModel> {
  const run = await chooseRunModel(registry, agent, wanted);
  if (!run.modelInfo) return run;
  const modelInfo = await registry.getProviderManager().measureModel(run.modelInfo, signal);
  return { ...run, modelInfo };
}

/**
 * Who answers, as `findAnswerer` decides it, or in its place. As long as no service has a key, a model on this computer that
 * answers is the default agent's from then on: a key that is added later sends no texts elsewhere.
 */
export async function chooseRunModel(
  registry: AgentRegistry,
  agent: ResolvedAgent,
  wanted?: WantedModel,
): Promise<ResolvedRunModel> {
  const providers = registry.getProviderManager();
  const answerer = findAnswerer(agent, wanted);
  const isFound = await findNamedModel(providers, answerer);
  const { modelId, providerId } = isFound ? answerer : findSubstitute(providers, answerer);
  const run = resolveRunModel(providers, agent, modelId, providerId);
  const isOnlyHere = run.modelInfo?.local === true && !hasServiceWithKey(providers);
  if (isOnlyHere && isModelBuiltIn(agent.config)) await registry.chooseDefaultModel(nameRunModel(run));
  return run;
}

/** Without an id, it is the agent's own, or what takes its place. Throws where nobody may answer. */
function findSubstitute(providers: ProviderManager, { substitute, ...missing }: Answerer): WantedModel {
  if (substitute === "any" && providers.getFirstAvailableModel()) return {};
  const called = toCalledModel(missing);
  const another = substitute === "here" && providers.getAllProviders().get(called.providerId)?.models?.[0];
  if (!another) throw new ModelOutOfReachError(called);
  return { modelId: another.id, providerId: called.providerId };
}

/** One whose key is locked away is there, too. */
const hasServiceWithKey = (providers: ProviderManager): boolean =>
  [...providers.getProviderAvailability().values()].some(
    ({ credentialState }) => credentialState !== "not-required",
  );

/** Throws where it can't be asked, and says what would help. */
export async function requireNamedModel(providers: ProviderManager, named: NamedModel): Promise<void> {
  const isFound = await findNamedModel(providers, named);
  if (!isFound) throw new ModelOutOfReachError(toCalledModel(named));
}

/** Whether it can be asked. Models that are newer than this program can be, too. */
async function findNamedModel(providers: ProviderManager, named: Answerer): Promise<boolean> {
  await providers.ensureProvidersInitialized();
  admitNamedModel(providers, named.modelId, named.providerId);
  // Its server may have lost it since somebody last looked, but has another one.
  const hasToLook = named.substitute === "here" || !isServed(providers, named);
  if (hasToLook) await lookForModelServer(providers, named);
  return isServed(providers, named);
}

function isServed(providers: ProviderManager, named: NamedModel): boolean {
  const { modelId, providerId } = splitQualifiedModelId(named.modelId, providers);
  return providers.isModelAvailable(modelId, named.providerId ?? providerId ?? undefined);
}

/** Whether the model's provider has a key that nobody has read yet. */
export async function needsUnreadKey(
  providers: ProviderManager,
  { modelId, providerId }: NamedModel,
): Promise<boolean> {
  await providers.ensureProvidersInitialized();
  const availability = providers.getProviderAvailability();
  const [prefix = ""] = modelId.split("/", 1);
  const named = availability.has(prefix) ? prefix : getStaticModelInfo(modelId)?.provider;
  return availability.get(providerId ?? named ?? "")?.runtimeState === "needs-secure-storage";
}

import { BUILT_IN_MODEL_ID, getStaticModelInfo } from "../../../../../shared/models/static-models.ts";
import type { AgentRegistry } from "../agents/agent-registry.ts";
import { isModelBuiltIn } from "../agents/is-model-built-in.ts";
import type { ResolvedAgent } from "../agents/resolved-agent.ts";
import { type CalledModel, OUTSIDE, PROVIDER_LABELS } from "../errors/model-call-error.ts";
import { ModelOutOfReachError } from "../errors/model-out-of-reach-error.ts";
import type { ProviderManager } from "../providers/provider-manager.ts";
import { admitNamedModel } from "./admit-named-model.ts";
import { lookForModelServer } from "./look-for-model-server.ts";
import {
  nameRunModel,
  type ResolvedRunModel,
  resolveRunModel,
  splitQualifiedModelId,
} from "./resolve-run-model.ts";

export interface WantedModel {
  readonly modelId?: string | undefined;
  readonly providerId?: string | undefined;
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
 * Who answers: the model that was chosen for the message, the conversation or the agent, or nobody. Only the one that the
 * application comes with, which nobody has chosen, can give way to another. If that is on this computer, it is the default
 * agent's model from then on: a key that is added later sends no texts elsewhere.
 */
export async function chooseRunModel(
  registry: AgentRegistry,
  agent: ResolvedAgent,
  { modelId, providerId }: WantedModel = {},
): Promise<ResolvedRunModel> {
  const providers = registry.getProviderManager();
  const named = { modelId: modelId ?? agent.config.model, providerId };
  const isFound = await findNamedModel(providers, named);
  const isChosen = Boolean(modelId ?? providerId) || !isModelBuiltIn(agent.config);
  if (!isFound && (isChosen || haveAllToBeChosen(providers))) {
    throw new ModelOutOfReachError(toCalledModel(named));
  }
  const run = resolveRunModel(providers, agent, modelId, providerId);
  const isHere = run.modelInfo?.local === true && !isServiceOfBuiltInThere(providers);
  if (isHere && isModelBuiltIn(agent.config)) await registry.chooseDefaultModel(nameRunModel(run));
  return run;
}

/** One whose key is locked away is there, too. */
const isServiceOfBuiltInThere = (providers: ProviderManager): boolean =>
  providers.getProviderAvailability().has(BUILT_IN_MODEL_ID.split("/", 1)[0]!);

/** Whether there are models, but none that may answer before somebody has chosen it. */
const haveAllToBeChosen = (providers: ProviderManager): boolean =>
  providers.getAllProviders().size > 0 && providers.getFirstAvailableModel() === undefined;

/** Throws where it can't be asked, and says what would help. */
export async function requireNamedModel(providers: ProviderManager, named: NamedModel): Promise<void> {
  const isFound = await findNamedModel(providers, named);
  if (!isFound) throw new ModelOutOfReachError(toCalledModel(named));
}

/** Whether it can be asked. Models that are newer than this program can be, too. */
async function findNamedModel(providers: ProviderManager, named: NamedModel): Promise<boolean> {
  await providers.ensureProvidersInitialized();
  admitNamedModel(providers, named.modelId, named.providerId);
  if (!isServed(providers, named)) await lookForModelServer(providers, named);
  return isServed(providers, named);
}

function isServed(providers: ProviderManager, named: NamedModel): boolean {
  const { modelId, providerId } = splitQualifiedModelId(named.modelId, providers);
  return providers.isModelAvailable(modelId, named.providerId ?? providerId ?? undefined);
}

/** One that nobody knows can only be on a server of this computer. */
function toCalledModel({ modelId, providerId }: NamedModel): CalledModel {
  const [, outsideId] = /^external:(?:[^:]+:)?(.+)$/s.exec(modelId) ?? [];
  if (outsideId) return { providerId: OUTSIDE, modelId: outsideId };
  const [, prefix = "", ownId = ""] = /^([^/]+)\/(.+)$/s.exec(modelId) ?? [];
  const isQualified = providerId ? prefix === providerId : Object.hasOwn(PROVIDER_LABELS, prefix);
  if (isQualified) return { providerId: prefix, modelId: ownId };
  return { modelId, providerId: providerId ?? getStaticModelInfo(modelId)?.provider ?? "local-server" };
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

/*
 * Turns the user's preference into an engine that can write. `decide` picks a local or remote
 * engine, `isAllowed` tells whether a text may go to it, and `open` builds the writer from the
 * same decision. For remote engines, `open` passes the permission check and the model lookup on as
 * callbacks, so both are answered when the writer asks and not when it is opened. Local work goes
 * through one shared engine.
 */
import { OLLAMA_CLOUD } from "../../../../../../shared/models/model-info.ts";
import type { ActionWorkContext } from "../../../action-registry/work/action-work-descriptor.ts";
import type { TextModel } from "../../../agent/usage/write-text.ts";
import type { AugmentationConsents } from "../egress/augmentation-consents.ts";
import { isNamedOn } from "../egress/build-egress-approval-payload.ts";
import {
  decideAugmentationEngine,
  type EngineDecision,
  findCloudProvider,
  type RemoteEngine,
  readEnginePreference,
  withoutProvider,
} from "../engine-choice.ts";
import type { TextProviders, TextServices } from "../text-services.ts";
import { LocalTextEngine } from "./local-text-engine.ts";
import { RemoteTextEngine } from "./remote-text-engine.ts";
import type { TextEngine } from "./text-engine.ts";

/**
 * Consent is looked up for exactly this action and vault, and the trace of local work names both.
 */
interface Destination {
  readonly actionId: string;
  readonly vaultId: string;
}

/** Leads to whoever writes the user's texts: a model of this computer, or one on the internet if the user wants that. */
export class TextEngines {
  readonly #services: TextServices;
  readonly #consents: Pick<AugmentationConsents, "hasConsent">;
  readonly #local: LocalTextEngine;

  constructor(services: TextServices, consents: Pick<AugmentationConsents, "hasConsent">) {
    this.#services = services;
    this.#consents = consents;
    this.#local = new LocalTextEngine(services);
  }

  /**
   * Without a user the preference is read for an empty id. The providers are initialized, and
   * Ollama's models refreshed, before the decision, because `hasCredential` looks at the
   * configured models. If there are no providers, each model counts as lacking a credential.
   */
  async decide(actionId: string): Promise<EngineDecision> {
    const { getSettingsStorage, getUserId, getProviders } = this.#services;
    const preference = await readEnginePreference(getSettingsStorage, getUserId() ?? "");
    // The providers are set up only for who uses them.
    const providers = preference.mode === "remote" ? await getProviders() : undefined;
    await providers?.ensureProvidersInitialized();
    const isOfOllama = preference.mode === "remote" && findCloudProvider(preference.modelId) === OLLAMA_CLOUD;
    // Ollama may have been started since somebody last looked.
    if (isOfOllama) await providers?.refreshLocalServerModels();
    return decideAugmentationEngine(
      actionId,
      preference,
      findCloudProvider,
      (modelId) => providers !== undefined && hasCredential(providers, modelId),
    );
  }

  /** Whether no text would leave this computer, or the user has agreed to exactly that: for good, or on this card. */
  async isAllowed(
    engine: EngineDecision,
    { actionId, vaultId }: Destination,
    card?: ActionWorkContext["approvedCard"],
  ): Promise<boolean> {
    // Both cases pass before the user is looked up, so they hold even when nobody is signed in.
    // Without a user, a remote engine that the card doesn't name is denied.
    if (engine.kind === "local" || isNamedOn(card, engine)) return true;
    const { providerKind, providerModelId: modelId } = engine;
    const userId = this.#services.getUserId();
    if (!userId) return false;
    return this.#consents.hasConsent({ userId, vaultId, actionId, providerKind, modelId });
  }

  /**
   * Checks no permission itself: a remote engine is returned even if the user hasn't agreed, and
   * its `isAllowed` callback decides later. A card approved for this run is captured here and
   * counts in that check.
   */
  open(engine: EngineDecision, destination: Destination, actionContext: ActionWorkContext): TextEngine {
    const { ctx, executionId, runExecutionId: runId, surface, approvedCard } = actionContext;
    if (engine.kind === "local") {
      const trace = { runId, executionId, ...destination, actorId: ctx.actorId, surface };
      return this.#local.forUser(this.#services.getUserId() ?? "", trace);
    }
    const { openExpenses, logger } = this.#services;
    return new RemoteTextEngine({
      engine,
      logger,
      expenses: openExpenses(),
      actor: { type: ctx.type, id: ctx.actorId },
      isAllowed: () => this.isAllowed(engine, destination, approvedCard),
      getModel: () => this.#getRemoteModel(engine),
    });
  }

  /**
   * Throws if there are no providers or the model is unknown to them. Since `write` promises not
   * to throw, whoever calls this for a `TextEngine` has to turn the error into a refusal.
   */
  async #getRemoteModel({ providerModelId, providerKind }: RemoteEngine): Promise<TextModel> {
    const providers = await this.#services.getProviders();
    if (!providers) throw new Error("Provider manager unavailable for remote augmentation");
    await providers.ensureProvidersInitialized();
    const modelId = withoutProvider(providerModelId);
    const handle = providers.getProvider(modelId, { providerId: providerKind });
    const info = providers.getModelInfo(modelId, providerKind);
    if (!info) throw new Error(`Model ${modelId} is not configured`);
    return { handle, info };
  }
}

function hasCredential(providers: TextProviders, modelId: string): boolean {
  const providerKind = findCloudProvider(modelId);
  if (!providerKind) return false;
  const id = withoutProvider(modelId);
  // Has to come before the lookup, which then sees whatever the admission changes.
  providers.admitPickedModel(providerKind, id);
  const config = providers.findConfiguredModel(id, providerKind)?.config;
  // For Ollama it is enough that the model is configured. Others need a key as well, and an empty
  // one counts as none.
  return config !== undefined && (providerKind === OLLAMA_CLOUD || Boolean(config.apiKey));
}

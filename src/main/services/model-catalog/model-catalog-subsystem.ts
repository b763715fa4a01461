/*
 * Connects the model catalogue service to the window and to the event bus. Requests are answered
 * from the service; one that changes a user's choices is followed by an update event once it is
 * stored. Events about keys, providers and outside assistants lead to a refresh, and two flags
 * gather those that arrive while one is running. Refreshes that are merely requested run in the
 * background and are announced when the service reports a new catalogue.
 */
import { AgentStatusEventType } from "../../../../shared/agent/agent-status-event-type.ts";
import { ExternalAgentEventType } from "../../../../shared/agent/external-agent-event-type.ts";
import {
  ModelCatalogEventType,
  ModelCatalogIpcChannel,
  type ModelCatalogUpdate,
} from "../../../../shared/channels/model-catalog.ts";
import type { ExternalRuntimeProbe } from "../../../../shared/external-agent/external-runtime-status.ts";
import type { CatalogModel } from "../../../../shared/models/catalog-model.ts";
import type { ModelCatalogCuration } from "../../../../shared/models/model-catalog-curation.ts";
import type { CentralEventBus } from "../../core/event-bus/central-event-bus.ts";
import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";
import { SubSystemBaseClass } from "../../interfaces/SubSystem/base/subsystem-base-class.ts";
import type { ModelCatalogService } from "./curation/model-catalog-service.ts";
import { errorNameOf } from "./error-name-of.ts";
import { modelCatalogChannelConfig } from "./model-catalog-channel-config.ts";

/** Offers the window the models that the user can pick, and tells it whenever they may have changed. */
export class ModelCatalogSubsystem extends SubSystemBaseClass<typeof modelCatalogChannelConfig> {
  readonly #logger = OTelLoggerFactory.getLogger("kestrune.services.model-catalog");
  readonly #injectedService: ModelCatalogService | undefined;
  readonly #unsubscribers: (() => void)[] = [];
  #isRefreshing = false;
  /**
   * Set by a change that comes during a refresh, which may already have read the old state.
   */
  #mustRefreshAgain = false;

  constructor(eventBus: CentralEventBus, { service }: { readonly service?: ModelCatalogService } = {}) {
    super(eventBus, { subsystemName: "model-catalog", channelConfig: modelCatalogChannelConfig });
    this.#injectedService = service;
  }

  /**
   * Throws instead of returning undefined, so a subsystem built without a service fails in
   * initialize, where it subscribes to it.
   */
  get service(): ModelCatalogService {
    if (this.#injectedService) return this.#injectedService;
    throw new Error(
      "ModelCatalogSubsystem has no ModelCatalogService facade — wire one in environment-setup",
    );
  }

  override async initialize(): Promise<void> {
    await super.initialize();
    this.#answerReads();
    this.#answerChanges();
    this.#unsubscribers.push(this.service.onCatalogUpdated(() => this.#republish()));
    // Every answer of an assistant outside begins with a probe.
    this.#refreshOn<ExternalRuntimeProbe>(
      ExternalAgentEventType.RUNTIME_PROBED,
      "runtime probe",
      ({ modelsMayHaveChanged }) => modelsMayHaveChanged !== false,
    );
    this.#refreshOn(AgentStatusEventType.STATUS_CHANGED, "credential/status change");
    this.#refreshOn(AgentStatusEventType.PROVIDER_CHANGED, "provider change");
  }

  override async shutdown(): Promise<void> {
    // The list is emptied as it is handed over, so a second shutdown calls nothing twice.
    for (const unsubscribe of this.#unsubscribers.splice(0)) unsubscribe();
    await super.shutdown();
  }

  getCuratedModels(userId: string): Promise<CatalogModel[]> {
    return this.service.getCurated(userId);
  }

  /** Returns at once; the new catalogue is announced. */
  requestRefresh(reason = "external request"): void {
    this.#refreshInBackground({ reason });
  }

  /** However many changes come while it works, it refreshes once more for all of them. */
  async refreshOnAuthChange(trigger: string): Promise<void> {
    // The promise of such a caller resolves at once, before the refresh that covers its change.
    if (this.#isRefreshing) {
      this.#mustRefreshAgain = true;
      return;
    }
    // Set before the first await, so that a change arriving right after sees it.
    this.#isRefreshing = true;
    try {
      do {
        // Cleared before the refresh, not after, or a change during it would be forgotten. If B
        // and C arrive during the refresh for A, the loop makes two rounds: one for A and one for
        // both others.
        this.#mustRefreshAgain = false;
        await this.service.refresh();
        this.publishCatalogUpdated("auth-change");
      } while (this.#mustRefreshAgain);
    } catch (error) {
      this.#logger.warn("Model catalog refresh on auth change failed", {
        trigger,
        errorName: errorNameOf(error),
      });
    } finally {
      this.#isRefreshing = false;
    }
  }

  publishCatalogUpdated(reason: ModelCatalogUpdate["reason"]): void {
    this.publish(ModelCatalogEventType.UPDATED, { reason } satisfies ModelCatalogUpdate);
  }

  #answerReads(): void {
    const { GET_CURATED, GET_AVAILABLE, GET_CURATION, REFRESH } = ModelCatalogIpcChannel;
    this.onIpcEvent(GET_CURATED, ({ userId }) => this.service.getCurated(userId));
    this.onIpcEvent(GET_AVAILABLE, ({ userId }) => this.service.getAvailable(userId));
    this.onIpcEvent(GET_CURATION, ({ userId }) => this.service.getCuration(userId));
    // Not awaited: the answer says that the refresh was accepted, and a failure is just logged.
    this.onIpcEvent(REFRESH, () => {
      this.#refreshInBackground({});
      return { accepted: true as const };
    });
  }

  #answerChanges(): void {
    const { SET_CURATION, ADD_CUSTOM, REMOVE_CUSTOM } = ModelCatalogIpcChannel;
    this.onIpcEvent(SET_CURATION, ({ userId, ...choices }) =>
      this.#announceChange(this.service.setCuration(userId, choices)),
    );
    this.onIpcEvent(ADD_CUSTOM, ({ userId, ...model }) =>
      this.#announceChange(this.service.addCustom(userId, model)),
    );
    this.onIpcEvent(REMOVE_CUSTOM, ({ userId, ...model }) =>
      this.#announceChange(this.service.removeCustom(userId, model)),
    );
  }

  async #announceChange(change: Promise<ModelCatalogCuration>): Promise<ModelCatalogCuration> {
    // A failed change throws here and isn't announced. Whoever hears of a success can read the new
    // choices, as they are written by then.
    const curation = await change;
    this.publishCatalogUpdated("curation");
    return curation;
  }

  /**
   * Without a filter every event counts. The one for probes lets a missing modelsMayHaveChanged
   * pass and holds back just an explicit false.
   */
  #refreshOn<News>(eventType: string, trigger: string, isOfInterest = (_news: News) => true): void {
    const subscription = this.subscribe<News>(eventType, async (news) => {
      if (isOfInterest(news)) await this.refreshOnAuthChange(trigger);
    });
    this.#unsubscribers.push(() => subscription.unsubscribe());
  }

  #refreshInBackground(details: Readonly<Record<string, string>>): void {
    // Nobody waits for this promise, so without the catch a failure would be an unhandled
    // rejection.
    this.service.refresh().catch((error: unknown) => {
      this.#logger.warn("Model catalog refresh failed", { ...details, errorName: errorNameOf(error) });
    });
  }

  // A refresh on a change of keys or providers speaks for itself.
  #republish(): void {
    // While refreshOnAuthChange runs, it publishes its own update after each refresh; one from
    // here would double it.
    if (!this.#isRefreshing) this.publishCatalogUpdated("refresh");
  }
}

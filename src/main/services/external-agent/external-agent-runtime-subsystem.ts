import { join } from "node:path";
import { AgentEventType } from "../../../../shared/agent/agent-event-type.ts";
import { ExternalAgentEventType } from "../../../../shared/agent/external-agent-event-type.ts";
import { ExternalAgentIpcChannel } from "../../../../shared/channels/external-agent.ts";
import {
  type ExternalConsentRequest,
  ExternalTurnStartRequestSchema,
} from "../../../../shared/external-agent/external-agent-requests.ts";
import { ProviderInstanceInputSchema } from "../../../../shared/external-agent/provider-instance.ts";
import { findService } from "../../core/container/find-service.ts";
import { ServiceTokens } from "../../core/container/service-tokens.ts";
import type { CentralEventBus } from "../../core/event-bus/central-event-bus.ts";
import { getCommonUserPath } from "../../core/platform/common-user-path.ts";
import { SubSystemBaseClass } from "../../interfaces/SubSystem/base/subsystem-base-class.ts";
import { messageOf } from "../../libs/message-of.ts";
import { type ConsentRequest, completeConsentRequest } from "./consent/consent-receipt.ts";
import { ConsentReceiptFilePersistence } from "./consent/consent-receipt-file-persistence.ts";
import { ExternalRuntimeConsentStore } from "./consent/external-runtime-consent-store.ts";
import { resolveActiveUserId } from "./consent/resolve-active-user-id.ts";
import { externalAgentChannelConfig } from "./external-agent-channel-config.ts";
import { ProviderInstanceFilePersistence } from "./instances/provider-instance-file-persistence.ts";
import { ProviderInstanceStore } from "./instances/provider-instance-store.ts";
import { describeProcessIsolation, type ProcessIsolation } from "./launch/decide-external-launch.ts";
import type { RuntimeProgramOptions, RuntimePrograms } from "./probes/create-runtime-programs.ts";
import { type KnownInstance, RuntimeProbes } from "./probes/runtime-probes.ts";
import type { ExternalLiveModel } from "./runtime/external-runtime-adapter.ts";
import { EXTERNAL_AGENT_PERSISTABLE_EVENTS } from "./turns/external-agent-persistable-events.ts";
import type { ConversationPlace, ExternalTurns } from "./turns/external-turns.ts";
import type { ExternalTurnServices } from "./turns/external-turns-parts.ts";

export interface ExternalAgentRuntimeParts extends Omit<ExternalTurnServices, "eventBus"> {
  /** Has the keys of those who pay by key. */
  readonly secretStore?: RuntimeProgramOptions["secretStore"];
  /** Opens what speaks with the makers' programs. */
  readonly openPrograms?: () => Promise<RuntimePrograms>;
  readonly processIsolation?: ProcessIsolation;
  /** Where it is kept which programs there are and what the user has agreed to. */
  readonly folder?: string;
}

type ConsentEvent =
  typeof ExternalAgentEventType.CONSENT_GRANTED | typeof ExternalAgentEventType.CONSENT_REVOKED;

/** Knows the assistants that other makers' programs bring, and what the user lets them have. */
export class ExternalAgentRuntimeSubsystem extends SubSystemBaseClass<typeof externalAgentChannelConfig> {
  readonly #parts: ExternalAgentRuntimeParts;
  readonly #instances: ProviderInstanceStore;
  readonly #consents: ExternalRuntimeConsentStore;
  readonly #probes: RuntimeProbes;
  #programs: Promise<RuntimePrograms> | undefined;
  #turns: Promise<ExternalTurns> | undefined;
  #openedTurns: ExternalTurns | undefined;

  constructor(eventBus: CentralEventBus, parts: ExternalAgentRuntimeParts) {
    super(eventBus, { subsystemName: "external-agent", channelConfig: externalAgentChannelConfig });
    this.#parts = parts;
    this.#instances = new ProviderInstanceStore(
      new ProviderInstanceFilePersistence(this.#locate("provider-instances.json")),
    );
    this.#consents = new ExternalRuntimeConsentStore(
      new ConsentReceiptFilePersistence(this.#locate("consents.json")),
    );
    this.#probes = new RuntimeProbes({
      instances: this.#instances,
      processIsolation: parts.processIsolation ?? describeProcessIsolation(),
      openPrograms: () => this.#openPrograms(),
      publish: (probe) => this.publish(ExternalAgentEventType.RUNTIME_PROBED, probe),
    });
  }

  override async initialize(): Promise<void> {
    await Promise.all([this.#instances.initialize(), this.#consents.initialize()]);
    await super.initialize();
    this.#registerPersistableEvents();
    this.#answerInstanceRequests();
    this.#answerConsentRequests();
    this.#answerTurnRequests();
    this.#followConversations();
  }

  override async shutdown(): Promise<void> {
    await (await this.#turns)?.shutdown();
    await (await this.#programs)?.adapters.shutdown();
    await super.shutdown();
  }

  /** The programs whose models the user can choose. */
  listInstancesForCatalog(): KnownInstance[] {
    return this.#probes.listKnown();
  }

  /** The names of the programs that would not go on with their answers after the application's end. */
  listAnsweringPrograms(): readonly string[] {
    return this.#openedTurns?.listPrograms() ?? [];
  }

  /** For when all conversations are deleted. */
  async forgetAnswers(): Promise<void> {
    await (await this.#turns)?.forgetAll();
  }

  listLiveModelsForInstance(instanceId: string): Promise<readonly ExternalLiveModel[]> {
    return this.#probes.listModels(instanceId);
  }

  #answerInstanceRequests(): void {
    const { LIST_INSTANCES, UPSERT_INSTANCE, PROBE_INSTANCE, GET_STATUS } = ExternalAgentIpcChannel;
    this.onIpcEvent(LIST_INSTANCES, (request) => this.#instances.list(request?.providerKind));
    this.onIpcEvent(UPSERT_INSTANCE, async (input) => {
      const instance = await this.#instances.upsertAndPersist(ProviderInstanceInputSchema.parse(input));
      if (!instance.enabled) await (await this.#turns)?.stopProgram({ instanceId: instance.id });
      return instance;
    });
    this.onIpcEvent(PROBE_INSTANCE, ({ instanceId }) => {
      this.#probes.forget(instanceId);
      return this.#probes.probeInstance(instanceId);
    });
    this.onIpcEvent(GET_STATUS, ({ instanceId }) => this.#probes.getStatus(instanceId));
  }

  #answerConsentRequests(): void {
    const { RECORD_CONSENT, REVOKE_CONSENT, LIST_CONSENTS } = ExternalAgentIpcChannel;
    this.onIpcEvent(RECORD_CONSENT, async (request) => {
      const consent = await this.#prepareConsentRequest(request);
      await this.#consents.recordAndPersist(consent);
      this.#publishConsentEvent(ExternalAgentEventType.CONSENT_GRANTED, consent);
      return { granted: true };
    });
    this.onIpcEvent(REVOKE_CONSENT, async (request) => {
      const consent = await this.#prepareConsentRequest(request);
      await this.#consents.revokeAndPersist(consent);
      this.#publishConsentEvent(ExternalAgentEventType.CONSENT_REVOKED, consent);
      const { externalRuntimeInstanceId: instanceId, threadId, vaultId } = consent;
      const place = consent.scope === "thread" ? { threadId } : { vaultId };
      await (await this.#turns)?.stopProgram({ instanceId, ...place });
      return { revoked: true };
    });
    this.onIpcEvent(LIST_CONSENTS, () => this.#consents.list());
  }

  #answerTurnRequests(): void {
    const { START_TURN, CANCEL_TURN, LIST_ACTIVE_TURNS } = ExternalAgentIpcChannel;
    this.onIpcEvent(START_TURN, async (message, { taskId: runId, executionId }) =>
      (await this.#openTurns()).handleStartTurn(ExternalTurnStartRequestSchema.parse(message), {
        runId,
        executionId,
      }),
    );
    this.onIpcEvent(CANCEL_TURN, async ({ runId, reason }) =>
      (await this.#openTurns()).cancel(runId, reason),
    );
    this.onIpcEvent(LIST_ACTIVE_TURNS, async () => (await this.#turns)?.listActive() ?? []);
  }

  /** Nobody waits for an answer in a conversation that was deleted, or that goes on elsewhere. */
  #followConversations(): void {
    this.subscribe<ConversationPlace>(AgentEventType.MEMORY_CLEARED, async (place) =>
      (await this.#turns)?.forget(place),
    );
    this.subscribe<ConversationPlace & { readonly continuedIn?: string }>(
      AgentEventType.THREAD_UPDATED,
      async ({ threadId, continuedIn }) => continuedIn && (await this.#turns)?.stop({ threadId }),
    );
  }

  async #prepareConsentRequest(request: ExternalConsentRequest): Promise<ConsentRequest> {
    const { providerKind } = this.#instances.require(request.externalRuntimeInstanceId);
    if (request.providerKind && request.providerKind !== providerKind) {
      throw new Error(`Consent provider ${request.providerKind} does not match runtime ${providerKind}`);
    }
    const userId = await resolveActiveUserId(this.#parts.contextService, request);
    return { ...request, userId, providerKind };
  }

  #publishConsentEvent(type: ConsentEvent, consent: ConsentRequest): void {
    const { providerKind: externalRuntimeProvider, ...details } = completeConsentRequest(consent);
    this.publish(type, { ...details, externalRuntimeProvider });
  }

  #registerPersistableEvents(): void {
    try {
      const registry = findService(ServiceTokens.PersistableEventRegistry);
      const isKnown = EXTERNAL_AGENT_PERSISTABLE_EVENTS.some(({ channel }) =>
        registry?.isRegistered(channel),
      );
      if (!isKnown) registry?.register(EXTERNAL_AGENT_PERSISTABLE_EVENTS, this.getSubsystemName());
    } catch (error) {
      const details = { error: messageOf(error) };
      this.logger.warn("External agent persistable event registration skipped", details);
    }
  }

  /** What the first window doesn't need is loaded for the first who asks for it. */
  #openPrograms(): Promise<RuntimePrograms> {
    const load = async () => {
      const { createRuntimePrograms } = await import("./probes/create-runtime-programs.ts");
      const { secretStore } = this.#parts;
      return createRuntimePrograms({ embeddedRuntimeRootPath: this.#locate("runtimes"), secretStore });
    };
    this.#programs ??= (this.#parts.openPrograms ?? load)();
    return this.#programs;
  }

  #openTurns(): Promise<ExternalTurns> {
    this.#turns ??= (async () => {
      const { ExternalTurns } = await import("./turns/external-turns.ts");
      const { adapters } = await this.#openPrograms();
      this.#openedTurns = new ExternalTurns({
        ...this.#parts,
        eventBus: this.eventBus,
        adapters,
        instances: this.#instances,
        consents: this.#consents,
        probes: this.#probes,
        publish: (type, data, executionId) =>
          this.publish(type, data, { correlationId: executionId, executionId }),
      });
      return this.#openedTurns;
    })();
    return this.#turns;
  }

  #locate(name: string): string {
    const folder = this.#parts.folder ?? join(getCommonUserPath("config"), "external-agent");
    return join(folder, name);
  }
}

/*
 * Asks the adapters how each instance's program is doing, adds whether it could be launched, and
 * keeps and publishes the result. Statuses and model lists are remembered per instance object, not
 * per id, so an instance replaced in the store starts with nothing known. A probe first stores its
 * status, which may drop the kept models, and only then works out whether others should ask for
 * models again. The launch check shares the description of the launch that the eligibility
 * assessment uses.
 */
import { isDeepStrictEqual } from "node:util";
import type {
  ExternalRuntimeProbe,
  ExternalRuntimeStatus,
} from "../../../../../shared/external-agent/external-runtime-status.ts";
import type { ProviderInstance } from "../../../../../shared/external-agent/provider-instance.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import type { ProviderInstanceStore } from "../instances/provider-instance-store.ts";
import { assertLaunchPolicyAllowed } from "../launch/assert-launch-policy-allowed.ts";
import { assessLaunchEligibility, type LaunchSetting } from "../launch/assess-launch-eligibility.ts";
import type { ProcessIsolation } from "../launch/decide-external-launch.ts";
import { runManagedRuntimePreflight } from "../launch/managed-runtime-preflight.ts";
import type { ExternalLiveModel } from "../runtime/external-runtime-adapter.ts";
import type { RuntimePrograms } from "./create-runtime-programs.ts";

export interface RuntimeProbesParts {
  readonly instances: ProviderInstanceStore;
  /**
   * Called anew by each operation that needs the programs; the result isn't kept here.
   */
  readonly openPrograms: () => Promise<RuntimePrograms>;
  readonly processIsolation: ProcessIsolation;
  readonly publish: (probe: ExternalRuntimeProbe) => void;
}

export interface KnownInstance {
  readonly instance: ProviderInstance;
  /** Absent until somebody has asked for it. */
  readonly status?: ExternalRuntimeStatus | undefined;
}

interface ModelList {
  readonly models: readonly ExternalLiveModel[];
  /** Milliseconds since the epoch. */
  readonly keptUntil: number;
}

// The catalogue also asks when it is refreshed for others. Each time would start all programs.
const MODELS_KEPT_MS = 10 * 60_000;

/**
 * Laid over what the probe found, so a disabled instance keeps details such as its billing source
 * but counts as stopped, with this diagnostic in place of any other.
 */
const DISABLED = {
  runtimeState: "stopped",
  diagnostic: {
    diagnosticCode: "external_runtime_disabled",
    recoverable: true,
    nextAction: "enable_runtime_instance",
  },
} as const;

const logger = OTelLoggerFactory.getLogger("kestrune.subsystem.external-agent");

/** Finds out which programs can answer, and what keeps the others from it. */
export class RuntimeProbes {
  readonly #parts: RuntimeProbesParts;
  /** Whatever is set up anew is another instance. */
  readonly #statuses = new WeakMap<ProviderInstance, ExternalRuntimeStatus>();
  readonly #models = new WeakMap<ProviderInstance, ModelList>();
  /** The ids of those that offer models, as far as others know. */
  readonly #offering = new Set<string>();

  constructor(parts: RuntimeProbesParts) {
    this.#parts = parts;
  }

  /**
   * Probes, assesses, stores and publishes, in that order. A disabled instance is probed as well,
   * and its state is overwritten afterwards.
   */
  async probeInstance(instanceId: string): Promise<ExternalRuntimeStatus> {
    const { instances, openPrograms, publish } = this.#parts;
    const instance = instances.require(instanceId);
    const { adapters } = await openPrograms();
    const found = await adapters.get(instance.providerKind).probe(instance);
    // The user has set it up anew meanwhile.
    if (instances.get(instanceId) !== instance) return this.probeInstance(instanceId);
    // The assessment gets the status after the disabled state is laid over it, so it judges a
    // disabled instance as stopped even if its program answered.
    const status = await this.withLaunchEligibility(
      instance,
      instance.enabled ? found : { ...found, ...DISABLED },
    );
    if (instance.enabled) reportObstacle(instance, status);
    // Has to come before the publishing below: it may delete the kept models, and the hint about
    // changed models looks at whether they are still there.
    this.#keep(instance, status);
    // The overlay may hold secrets such as tokens, so it is taken out before the instance is
    // published.
    const { environmentOverlay, ...shown } = instance;
    publish({ instance: shown, status, modelsMayHaveChanged: this.#mayOfferOthers(instance, status) });
    return status;
  }

  /** Also says whether the program could be started now. */
  async withLaunchEligibility(
    instance: ProviderInstance,
    status: ExternalRuntimeStatus,
  ): Promise<ExternalRuntimeStatus> {
    const launchEligibility = assessLaunchEligibility(status, await this.#describeLaunch(instance));
    return { ...status, launchEligibility };
  }

  /** As it was found the last time, if it was looked for since the application was started. */
  async getStatus(instanceId: string): Promise<ExternalRuntimeStatus> {
    // The lookup needs the instance object now in the store; an older object with the same id
    // would find a different entry or none.
    return this.#statuses.get(this.#parts.instances.require(instanceId)) ?? this.probeInstance(instanceId);
  }

  /** Has the next one who asks look anew. */
  forget(instanceId: string): void {
    // The id stays among those that offer models, so a later probe that isn't ready can still
    // report the loss.
    const instance = this.#parts.instances.require(instanceId);
    this.#statuses.delete(instance);
    this.#models.delete(instance);
  }

  listKnown(): KnownInstance[] {
    const instances = this.#parts.instances.list();
    // Starts no probe: an instance nobody has asked about comes with an undefined status.
    return instances.map((instance) => ({ instance, status: this.#statuses.get(instance) }));
  }

  async listModels(instanceId: string): Promise<readonly ExternalLiveModel[]> {
    const instance = this.#parts.instances.require(instanceId);
    // Noted before the list is fetched, so the id counts as offering even if the fetch fails or
    // finds nothing.
    this.#offering.add(instanceId);
    const known = this.#models.get(instance);
    if (known && known.keptUntil > Date.now()) return known.models;
    const { adapters } = await this.#parts.openPrograms();
    const models = await adapters.get(instance.providerKind).listModels(instance);
    // An empty list isn't kept, so the next call asks the program again instead of repeating
    // "none" for ten minutes. The time runs from when the answer arrived, not from when it was
    // asked for.
    if (models.length > 0) this.#models.set(instance, { models, keptUntil: Date.now() + MODELS_KEPT_MS });
    return models;
  }

  async assertLaunchPolicyAllowed(
    instance: ProviderInstance,
    localRuntimeTrustGranted: boolean,
  ): Promise<void> {
    // Throws where the policy forbids the launch, which rejects the returned promise.
    assertLaunchPolicyAllowed(await this.#describeLaunch(instance), localRuntimeTrustGranted);
  }

  /** Another account, for one, has other models. */
  #keep(instance: ProviderInstance, status: ExternalRuntimeStatus): void {
    const former = this.#statuses.get(instance);
    const { lastProbedAt } = status;
    // The new probe time is put into the former status before comparing, so two probes that differ
    // only in time, say 1 and 2, count as equal and the models stay. With no former status the
    // comparison fails, and any kept models go.
    if (!isDeepStrictEqual({ ...former, lastProbedAt }, status)) this.#models.delete(instance);
    this.#statuses.set(instance, status);
  }

  #mayOfferOthers(instance: ProviderInstance, { runtimeState }: ExternalRuntimeStatus): boolean {
    // A ready program may have other models if no list is kept for it. For the rest, the deletion
    // returns true only if the id was still noted, so the loss is told once: true at the first
    // probe that isn't ready, false at the next, until somebody lists models again.
    return runtimeState === "ready" ? !this.#models.has(instance) : this.#offering.delete(instance.id);
  }

  async #describeLaunch(instance: ProviderInstance): Promise<LaunchSetting> {
    const { processIsolation: isolation, openPrograms } = this.#parts;
    const { controls } = await openPrograms();
    // The preflight is handed over as a function and doesn't run here; whoever assesses the launch
    // decides whether to call it.
    return { instance, isolation, runPreflight: (checked) => runManagedRuntimePreflight(checked, controls) };
  }
}

function reportObstacle(instance: ProviderInstance, status: ExternalRuntimeStatus): void {
  const { runtimeState, billingSource, diagnostic, launchEligibility } = status;
  // A ready program that merely needs the user's consent isn't logged; one that is ready but
  // blocked is.
  if (runtimeState === "ready" && launchEligibility?.state !== "blocked") return;
  const { id: instanceId, providerKind, billingPreference } = instance;
  logger.info("External runtime diagnostic", {
    kind: "readiness_probe",
    instanceId,
    providerKind,
    runtimeState,
    billingSource,
    billingPreference,
    diagnosticCode: diagnostic?.diagnosticCode,
    launchEligibility: launchEligibility?.state,
    launchDiagnosticCode: launchEligibility?.diagnostic?.diagnosticCode,
  });
}

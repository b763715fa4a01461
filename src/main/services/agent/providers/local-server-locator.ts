import {
  DEFAULT_LOCAL_SERVER_BASE_URL,
  type LocalServerReachability,
} from "../../../../../shared/models/local-server-state.ts";
import type { ModelCapability } from "../../../../../shared/models/model-info.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import type { LocalServerSchedulerPolicy } from "../../local-models/server/local-server-scheduler-policy.ts";
import { normalizeLocalServerBaseUrl } from "../../local-models/server/normalize-local-server-base-url.ts";
import { preflightLocalServer } from "../../local-models/server/preflight-local-server.ts";
import { isSendableKey } from "../credentials/get-provider-credential.ts";
import { isLocalServerAutoDiscoverEnabled } from "../credentials/is-local-server-auto-discover-enabled.ts";
import type { LocalServerOptions } from "./local-provider-options.ts";

export type LocalServerConnectionConfig = ExternalServerConfig | ManagedServerConfig;

interface ServerConfig {
  readonly baseUrl: string;
  readonly providerId: string;
  /** The selected model first. */
  readonly modelIds: readonly string[];
  readonly apiKey?: string;
}

export interface ExternalServerConfig extends ServerConfig {
  readonly source: "external";
  /** In tokens. */
  readonly contextWindowsByModelId: ReadonlyMap<string, number>;
  readonly cloudModelIds: ReadonlySet<string>;
}

export interface ManagedServerConfig extends ServerConfig {
  readonly source: "managed";
  readonly schedulerPolicy: LocalServerSchedulerPolicy;
  readonly contextWindow?: number;
  readonly maxOutput?: number;
  readonly capabilities?: readonly ModelCapability[];
  readonly endpointRuntimeId?: string;
}

/** Where to find a server that the user runs, before anybody has asked whether it is there. */
export interface ExternalServerConnection {
  readonly baseUrl: string;
  readonly providerId: string;
  readonly apiKey?: string;
  readonly expectedModelId?: string;
}

export interface LocalServerLook {
  readonly reachability: LocalServerReachability;
  /** Absent when the server doesn't answer or has nothing to chat with. */
  readonly found?: ExternalServerConfig;
}

const DEFAULT_PROVIDER_ID = "lm-studio";
export const PREFLIGHT_TIMEOUT_MS = 5_000;
// Nobody has asked for this look, and others wait for it.
const AUTO_DISCOVERY_TIMEOUT_MS = 1_000;

const logger = OTelLoggerFactory.getLogger("kestrune.services.agent.providers");

/** Finds the model server on this computer, and remembers what the last look has shown. */
export class LocalServerLocator {
  readonly #environment: NodeJS.ProcessEnv;
  #options: LocalServerOptions | undefined;
  #reachability: LocalServerReachability | undefined;

  constructor(options: LocalServerOptions | undefined, environment: NodeJS.ProcessEnv) {
    this.#options = options;
    this.#environment = environment;
  }

  get reachability(): LocalServerReachability | undefined {
    return this.#reachability;
  }

  get isManaged(): boolean {
    const { mode, managedEndpoint } = this.#options ?? {};
    return (mode ?? (managedEndpoint ? "managed" : "external")) === "managed";
  }

  get isSwitchedOff(): boolean {
    return this.#options?.enabled === false;
  }

  applyEnabled(enabled: boolean): void {
    this.#options = { ...this.#options, enabled };
  }

  applyAddress(baseUrl: string | undefined): void {
    const { baseUrl: _, ...others } = this.#options ?? {};
    this.#options = { enabled: true, ...others, ...(baseUrl && { baseUrl }) };
  }

  record(fields: Omit<LocalServerReachability, "checkedAt">): LocalServerReachability {
    const { configured, reachable, modelIds, cloudModelIds = [], baseUrl, providerId, error } = fields;
    this.#reachability = {
      configured,
      reachable,
      modelIds,
      checkedAt: Date.now(),
      ...(cloudModelIds.length > 0 && { cloudModelIds }),
      ...(baseUrl && { baseUrl }),
      ...(providerId && { providerId }),
      ...(error && { error }),
    };
    return this.#reachability;
  }

  /** What to register. Undefined where there is no server; throws where a configured one can't be used. */
  async resolve(): Promise<LocalServerConnectionConfig | undefined> {
    if (this.isManaged) return this.resolveManaged(this.#options ?? {});
    const connection = this.resolveExternalConnection();
    if (!connection) return undefined;
    const isDiscovery = this.#isAutoDiscovery();
    const look = await this.look(connection, isDiscovery ? AUTO_DISCOVERY_TIMEOUT_MS : PREFLIGHT_TIMEOUT_MS);
    if (!look) return undefined;
    if (look.found) return look.found;
    const { baseUrl, error } = look.reachability;
    if (!isDiscovery) throw new Error(`LOCAL_SERVER_PREFLIGHT_FAILED: ${error}`);
    logger.debug("Local server auto-discovery did not find LM Studio", { baseUrl, error });
    return undefined;
  }

  /** Asks the server for its models, and remembers the answer. Undefined when it was switched off meanwhile. */
  async look(
    connection: ExternalServerConnection,
    timeoutMs = PREFLIGHT_TIMEOUT_MS,
  ): Promise<LocalServerLook | undefined> {
    const { baseUrl, providerId, apiKey } = connection;
    const preflight = await preflightLocalServer({ ...connection, timeoutMs });
    if (this.isSwitchedOff) return undefined;
    const latest = this.resolveExternalConnection();
    // The user has given another address meanwhile.
    if (latest && latest.baseUrl !== baseUrl) return this.look(latest, timeoutMs);
    const seen = { configured: true, reachable: preflight.ok, baseUrl, providerId };
    if (!preflight.ok) {
      return { reachability: this.record({ ...seen, modelIds: [], error: preflight.error }) };
    }
    const { selectedModelId, chatModelIds, contextWindowsByModelId, cloudModelIds } = preflight;
    const modelIds = [...new Set([selectedModelId, ...chatModelIds])];
    return {
      reachability: this.record({ ...seen, modelIds, cloudModelIds: [...cloudModelIds] }),
      found: {
        source: "external",
        baseUrl,
        providerId,
        modelIds,
        contextWindowsByModelId,
        cloudModelIds,
        ...(apiKey && { apiKey }),
      },
    };
  }

  resolveExternalConnection(): ExternalServerConnection | undefined {
    const options = this.#options ?? {};
    const environmentUrl = this.#read("LOCAL_SERVER_BASE_URL");
    const isEnabled = options.enabled ?? (environmentUrl !== undefined || this.#isAutoDiscovery());
    if (!isEnabled) return undefined;
    const baseUrl = normalizeLocalServerBaseUrl({
      value: options.baseUrl ?? environmentUrl ?? DEFAULT_LOCAL_SERVER_BASE_URL,
      label: "LOCAL_SERVER_BASE_URL",
    });
    if (!baseUrl) {
      throw new Error("LOCAL_SERVER_INVALID_CONFIG: baseUrl is required for local server provider");
    }
    const apiKey = this.#findApiKey(options.apiKey);
    const expectedModelId = this.#requestedModelId(options);
    return {
      baseUrl,
      providerId: filled(options.providerId) ?? this.#read("LOCAL_SERVER_PROVIDER_ID") ?? DEFAULT_PROVIDER_ID,
      ...(apiKey && { apiKey }),
      ...(expectedModelId && { expectedModelId }),
    };
  }

  async resolveManaged(options: LocalServerOptions): Promise<ManagedServerConfig | undefined> {
    if (options.enabled === false) return undefined;
    if (!options.managedEndpoint) {
      throw new Error(
        "LOCAL_SERVER_MANAGED_UNAVAILABLE: managed local-server mode requires a ready endpoint resolver",
      );
    }
    if (options.baseUrl) {
      logger.warn(
        "Managed local-server mode ignores external baseUrl; use mode external for LM Studio validation",
        { providerId: options.providerId },
      );
    }
    const reading = await options.managedEndpoint();
    if (!reading.ok) throw new Error(`LOCAL_SERVER_MANAGED_UNAVAILABLE: ${reading.message}`);
    const { endpoint } = reading;
    const { providerId, selectedModelId, requestPolicy, contextWindow, maxOutput, capabilities, runtimeId } =
      endpoint;
    const baseUrl = normalizeLocalServerBaseUrl({
      value: endpoint.baseUrl,
      label: "managedLocalServer.baseUrl",
    });
    if (!baseUrl) {
      throw new Error("LOCAL_SERVER_MANAGED_INVALID_CONFIG: managed endpoint baseUrl is required");
    }
    if (requestPolicy.parallelSlots !== 1) {
      throw new Error(
        "LOCAL_SERVER_MANAGED_INVALID_CONFIG: Phase 1 managed local-server requests require parallelSlots=1",
      );
    }
    const requested = this.#requestedModelId(options);
    if (requested && requested !== selectedModelId) {
      throw new Error(
        `LOCAL_SERVER_MANAGED_MODEL_MISMATCH: requested ${requested}, but managed runtime selected ${selectedModelId}`,
      );
    }
    const apiKey = this.#findApiKey(options.apiKey, endpoint.apiKey);
    return {
      source: "managed",
      baseUrl,
      providerId,
      modelIds: [selectedModelId],
      schedulerPolicy: requestPolicy,
      ...(apiKey && { apiKey }),
      ...(contextWindow !== undefined && { contextWindow }),
      ...(maxOutput !== undefined && { maxOutput }),
      ...(capabilities && { capabilities }),
      ...(runtimeId && { endpointRuntimeId: runtimeId }),
    };
  }

  #isAutoDiscovery(): boolean {
    return (
      this.#options === undefined &&
      this.#read("LOCAL_SERVER_BASE_URL") === undefined &&
      isLocalServerAutoDiscoverEnabled(this.#environment)
    );
  }

  #findApiKey(...given: readonly (string | undefined)[]): string | undefined {
    const apiKey = given.map(filled).find(Boolean) ?? this.#read("LOCAL_SERVER_API_KEY");
    if (!apiKey || isSendableKey(apiKey)) return apiKey;
    throw new Error("LOCAL_SERVER_INVALID_CONFIG: the API key holds characters that can't be sent");
  }

  #requestedModelId({ modelId }: LocalServerOptions): string | undefined {
    return (
      filled(modelId) ?? this.#read("LOCAL_SERVER_MODEL_ID") ?? this.#read("LOCAL_SERVER_EXPECTED_MODEL_ID")
    );
  }

  #read(name: string): string | undefined {
    return filled(this.#environment[name]);
  }
}

function filled(text: string | undefined): string | undefined {
  return text?.trim() || undefined;
}

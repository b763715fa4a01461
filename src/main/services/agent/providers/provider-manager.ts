/*
 * Finds the model behind a model id and hands out an object ready to be asked, whether it runs at
 * a cloud provider, on a local model server or inside the application. Lookups read one registry
 * without waiting, so ensureProvidersInitialized has to be awaited before they can find what
 * set-up brings. A set-up builds a second registry aside and swaps it in at the end; until then
 * callers use the old one. Registrations and removals made meanwhile are noted by key and carried
 * over. Questions about the local server go to a locator, and its answers become registrations
 * here.
 */
import type { LocalServerReachability } from "../../../../../shared/models/local-server-state.ts";
import { type ModelInfo, mayBePicked, type ProviderType } from "../../../../../shared/models/model-info.ts";
import { supposeModelInfo } from "../../../../../shared/models/model-table.ts";
import { staticModelsForProvider } from "../../../../../shared/models/static-models.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { messageOf } from "../../../libs/message-of.ts";
import type { ProviderModel } from "../../local-models/language-model.ts";
import { readLoadedContext } from "../../local-models/server/loaded-contexts.ts";
import { withContext } from "../../local-models/server/to-local-server-model-info.ts";
import type { LocalServerControl } from "../../model-catalog/local-server/local-server-config-state.ts";
import type { CatalogProviderManager } from "../../model-catalog/sources/catalog-provider-manager.ts";
import {
  type ProviderAvailability,
  toRuntimeProviderAvailability,
} from "../credentials/provider-availability.ts";
import { PROVIDER_BASE_URLS } from "../credentials/provider-base-urls.ts";
import {
  type CloudProviderType,
  credentialScope,
  PROVIDER_CREDENTIALS,
} from "../credentials/provider-credentials.ts";
import { NoProviderAvailableError } from "../errors/credential-errors.ts";
import { askToKeepNothing } from "./ask-to-keep-nothing.ts";
import {
  buildLocalServerProvider,
  LOCAL_SERVER_KEY,
  type LocalServerRegistration,
  registrationsOf,
  SERVER_KEYS,
} from "./build-provider.ts";
import type { LocalGemmaConfig, LocalGemmaOptions, LocalServerOptions } from "./local-provider-options.ts";
import {
  type ExternalServerConnection,
  type LocalServerConnectionConfig,
  LocalServerLocator,
  type ManagedServerConfig,
  PREFLIGHT_TIMEOUT_MS,
} from "./local-server-locator.ts";
import { type ProviderConfig, ProviderConfigSchema } from "./provider-config.ts";
import { connectToCloudProvider, type ProviderInstance } from "./provider-instance.ts";
import { type ConfiguredModel, ProviderRegistry } from "./provider-registry.ts";
import { refuseCutOffAnswers } from "./refuse-cut-off-answers.ts";
import { type LocalGemmaParts, resolveLocalGemmaConfig } from "./resolve-local-gemma-config.ts";
import { type ProviderSetupParts, setUpProviders } from "./set-up-providers.ts";
import { spareVainRetries } from "./spare-vain-retries.ts";
import { tellOfRequests } from "./tell-of-requests.ts";
import { type KeyValidationResult, validateProviderKey } from "./validate-provider-key.ts";

export interface ProviderManagerOptions {
  readonly localServer?: LocalServerOptions;
  readonly localGemma?: LocalGemmaOptions;
}

export interface ProviderManagerParts
  extends LocalGemmaParts,
    Pick<ProviderSetupParts, "secrets" | "isSecureStorageOpen" | "createLocalGemmaModelFactory"> {
  /**
   * Addresses by provider type. PROVIDER_BASE_URLS applies as a whole where this is left out; the
   * two are not merged.
   */
  readonly baseUrls?: ProviderSetupParts["baseUrls"];
  /**
   * Read in place of process.env, both for the local server and for the Gemma settings.
   */
  readonly environment?: NodeJS.ProcessEnv;
  /** Told of each request that leaves this computer, so that the user always knows. */
  readonly announceSending?: (provider: string) => void;
}

export interface GetProviderOptions {
  /**
   * The key of a registration. With it only that provider is searched; without it the registry
   * works out the provider from the model id.
   */
  readonly providerId?: string;
  /** Which of its two forms of chat OpenAI is asked in. */
  readonly openaiModelPath?: "responses" | "chat";
}

/**
 * Derived from the client's own method, so that it follows that signature without a second
 * declaration.
 */
type EmbeddingModel = ReturnType<NonNullable<ProviderInstance["embeddingModel"]>>;

const DEFAULT_EMBEDDING_MODEL = "text-embedding-3-small";

/**
 * Leads from a model's id to the model: on the internet with the user's own keys, on a model server of this computer, or
 * in this application. The providers are set up when somebody first needs one.
 */
export class ProviderManager implements CatalogProviderManager, LocalServerControl {
  /** Whose model is taken where none was chosen. */
  defaultProvider: string = "openai";

  readonly #logger = OTelLoggerFactory.getLogger("kestrune.services.agent.providers");
  readonly #parts: ProviderManagerParts;
  readonly #baseUrls: ProviderSetupParts["baseUrls"];
  readonly #environment: NodeJS.ProcessEnv;
  readonly #localGemma: LocalGemmaOptions;
  readonly #localServer: LocalServerLocator;
  /**
   * Outlives the registry: a new registry knows only what setUpProviders lists, so #initialize
   * adds these models again after each set-up that succeeds.
   */
  readonly #pickedModels = new Map<string, readonly ModelInfo[]>();
  /**
   * Keys registered or unregistered since the last set-up began. That set-up takes their state
   * from the old registry, because what it read itself may be older.
   */
  readonly #changedMeanwhile = new Set<string>();
  /**
   * Replaced as a whole by a set-up, so don't hold on to it or to its maps across an await.
   */
  #registry = new ProviderRegistry();
  #initializationErrors: ReadonlyMap<string, Error> = new Map();
  /**
   * The set-up that is running, shared by those who ask at the same time, so that two never run
   * side by side. Undefined when none runs.
   */
  #initPromise: Promise<void> | undefined;
  /**
   * Stays false after a set-up that failed, so that the next call of ensureProvidersInitialized
   * tries again.
   */
  #providersInitialized = false;
  /**
   * Whether the last set-up that succeeded met keys it could not read yet. This alone justifies a
   * second set-up without reinitialize.
   */
  #hasLockedKeys = false;

  constructor(options: ProviderManagerOptions, parts: ProviderManagerParts) {
    this.#parts = parts;
    this.#baseUrls = parts.baseUrls ?? PROVIDER_BASE_URLS;
    this.#environment = parts.environment ?? process.env;
    this.#localGemma = options.localGemma ?? {};
    this.#localServer = new LocalServerLocator(options.localServer, this.#environment);
  }

  // Models

  findConfiguredModel(modelId: string, providerId?: string): ConfiguredModel | undefined {
    return this.#registry.findConfiguredModel(modelId, providerId);
  }

  /** Throws where no provider can serve the model. */
  getProvider(modelId: string, { providerId, openaiModelPath }: GetProviderOptions = {}): ProviderModel {
    const { type, info, instance, id } = this.#registry.locate(modelId, providerId);
    // With "chat", for example, the model comes from instance.chat(id) instead of instance(id).
    // For other provider types the option is ignored, so callers may pass it without checking the
    // type.
    const open = type === "openai" && openaiModelPath ? instance[openaiModelPath] : instance;
    if (!open) throw new Error(`OpenAI provider does not expose ${openaiModelPath}(modelId)`);
    // Nested from the inside out: askToKeepNothing gets the plain model, spareVainRetries gets its
    // result, and refuseCutOffAnswers encloses both.
    const model = refuseCutOffAnswers(spareVainRetries(askToKeepNothing(open(id), type), type));
    // Models marked as local are returned without the announcement, since their requests stay on
    // this computer. The listener is looked up at the time of the request, not when the model is
    // handed out.
    return info.local ? model : tellOfRequests(model, () => this.#parts.announceSending?.(type));
  }

  getModelInfo(modelId: string, providerId?: string): ModelInfo | undefined {
    return this.findConfiguredModel(modelId, providerId)?.model;
  }

  /** For whoever is about to ask a model: its server may have loaded it with another context since it was last asked. */
  async measureModel(model: ModelInfo, signal?: AbortSignal): Promise<ModelInfo> {
    // The model's provider serves as the registration key here. A model whose provider is no
    // longer registered comes back unchanged.
    const config = this.#registry.configs.get(model.provider);
    // The server that we run is started with a context that we know.
    if (!config?.baseUrl || config.type !== "local-server" || this.#localServer.isManaged) return model;
    const server = { baseUrl: config.baseUrl, apiKey: config.apiKey, timeoutMs: PREFLIGHT_TIMEOUT_MS };
    // Where nothing answers, the question won't be answered either, and tells why.
    const contextWindow = await readLoadedContext(model.id, server, signal).catch(() => undefined);
    // An unknown context, a server that is down and an aborted signal all end alike: the caller
    // gets back the very object it passed in, never an error.
    return contextWindow === undefined ? model : withContext(model, contextWindow);
  }

  /**
   * Stricter than findConfiguredModel: locate also demands a client, so a model of a provider
   * without a key is known and yet not available.
   */
  isModelAvailable(modelId: string, providerId?: string): boolean {
    try {
      this.#registry.locate(modelId, providerId);
      return true;
    } catch {
      return false;
    }
  }

  getAvailableModelInfo(): ModelInfo[] {
    // Includes the models of providers that have no client. A model that two providers list
    // appears twice.
    return [...this.#registry.configs.values()].flatMap(({ models = [] }) => models);
  }

  getFirstAvailableModel(): string | undefined {
    return this.#registry.findFirstModel(this.defaultProvider);
  }

  getAllProviders(): ReadonlyMap<string, ProviderConfig> {
    // The live map, not a copy: later registrations show in it, until a set-up swaps the registry
    // and leaves this map behind.
    return this.#registry.configs;
  }

  hasProvider(providerKey: string): boolean {
    return this.#registry.configs.has(providerKey);
  }

  hasCredentialForModelId(modelId: string): boolean {
    const config = this.findConfiguredModel(modelId)?.config;
    // A key given for a local server does not count, as only cloud types pass the check. A cloud
    // provider registered without a key gives false too.
    return config !== undefined && isCloudProviderType(config.type) && Boolean(config.apiKey);
  }

  /**
   * Embeddings come from the provider registered as "openai" and no other. A missing client, a
   * client without the method and a method that throws all give undefined, so callers need one
   * check and no try block.
   */
  getEmbeddingModel(modelId = DEFAULT_EMBEDDING_MODEL): EmbeddingModel | undefined {
    const openai = this.#registry.instances.get("openai");
    if (!openai) {
      this.#logger.debug("OpenAI provider not available for embeddings");
      return undefined;
    }
    if (!openai.embeddingModel) {
      this.#logger.warn("OpenAI provider does not have embedding method");
      return undefined;
    }
    try {
      return openai.embeddingModel(modelId);
    } catch (error) {
      this.#logger.error("Failed to get embedding model", { error, modelId });
      return undefined;
    }
  }

  /** Has a provider on the internet serve a model that the user has picked, also when it is newer than this program. */
  admitPickedModel(providerId: string, modelId: string): void {
    // Local providers are left out: their models are those that the server or the application
    // reports. A model that is already served needs no second entry.
    if (!isCloudProviderType(providerId) || this.findConfiguredModel(modelId, providerId)) return;
    const models = this.#pickedModels.get(providerId) ?? [];
    const model = supposeModelInfo(providerId, modelId);
    // An earlier entry with this id is filtered out first. Picking the same model again while its
    // provider is not registered therefore leaves one entry, not two.
    this.#pickedModels.set(providerId, [...models.filter(({ id }) => id !== modelId), model]);
    // Does nothing while the provider is not registered. The pick is remembered above all the
    // same, and joins the provider at the next set-up.
    this.#registry.addModels(providerId, [model]);
  }

  // Lifecycle

  /** Sets up the providers once. Keys that were locked away then are read as soon as they can be. Never fails. */
  async ensureProvidersInitialized(): Promise<void> {
    // Both halves are needed. Say the first set-up met a locked key: calls made while the storage
    // is shut return at once, and the first call after it opens sets up again. Once that set-up
    // reports no locked keys, later calls return at once.
    const canReadMore = this.#hasLockedKeys && this.#parts.isSecureStorageOpen();
    if (this.#providersInitialized && !canReadMore) return;
    // Nothing is awaited between the check and this assignment, so a second caller finds the
    // promise and joins it.
    this.#initPromise ??= this.#initialize();
    await this.#initPromise;
  }

  /** Chats go on with the providers that there are until the new ones are ready. Never fails. */
  async reinitialize(): Promise<void> {
    this.#logger.info("Reinitializing ProviderManager - clearing cached state");
    // A set-up under way may have read the keys before they changed. It is waited out, so that the
    // one started below reads them afresh. The wait can't throw, since #initialize catches its
    // errors.
    await this.#initPromise;
    // Only the flag is reset. The registry stays in use, which lets chats go on meanwhile.
    this.#providersInitialized = false;
    await this.ensureProvidersInitialized();
    this.#logger.info("ProviderManager reinitialized", {
      providerCount: this.#registry.configs.size,
      errorCount: this.#initializationErrors.size,
    });
  }

  async ensureDefaultProviderReady(): Promise<void> {
    this.#logger.debug("Checking if any provider is ready");
    await this.ensureProvidersInitialized();
    // Clients are counted, not configs: a provider whose models are listed but which has no key
    // can't answer anybody.
    const availableProviders = [...this.#registry.instances.keys()];
    if (availableProviders.length === 0) {
      this.#logger.error("No providers available - no API keys configured");
      throw new NoProviderAvailableError();
    }
    this.#logger.debug("Provider(s) ready", { availableProviders });
  }

  getInitializationErrors(): ReadonlyMap<string, Error> {
    return this.#initializationErrors;
  }

  async #initialize(): Promise<void> {
    // Happens before the first await, so that a change made at any moment of the set-up is still
    // in the set when it is read below.
    this.#changedMeanwhile.clear();
    try {
      const { registry, errors, hasLockedKeys } = await setUpProviders({
        ...this.#parts,
        baseUrls: this.#baseUrls,
        // Given as functions, so that the set-up resolves the settings when it gets to them and
        // reads them anew each time.
        resolveLocalServerConfig: () => this.resolveLocalServerConfig(),
        resolveLocalGemmaConfig: () => this.resolveLocalGemmaConfig(),
      });
      // Also carries removals over. If the xai key is deleted while the set-up runs, unregister
      // notes "xai"; the old registry then has nothing under it, and copy deletes the entry that
      // the set-up may have built from the old key.
      for (const providerKey of this.#changedMeanwhile) registry.copy(providerKey, this.#registry);
      // Has to follow the copying, which replaces whole configs: a provider registered meanwhile
      // comes without the picked models and would lose them in the other order.
      for (const [providerId, models] of this.#pickedModels) registry.addModels(providerId, models);
      // No await lies between the copying and this swap, so no registration can slip in between
      // and get lost.
      this.#registry = registry;
      this.#initializationErrors = errors;
      this.#hasLockedKeys = hasLockedKeys;
      this.#providersInitialized = true;
    } catch (error) {
      // The old registry and the old errors stay as they were, so models that worked before still
      // work.
      this.#logger.error("Failed to initialize providers", { error });
    } finally {
      this.#initPromise = undefined;
    }
  }

  // Registration

  async register(providerKey: string, given: ProviderConfig): Promise<void> {
    const { id, type, apiKey, baseUrl, models } = ProviderConfigSchema.parse(given);
    if (type === "local-gemma") {
      throw new Error("local-gemma provider registration requires validated local runtime config");
    }
    if (type === "local-server") {
      return this.registerLocalServerProvider({
        providerKey,
        providerId: id,
        baseUrl,
        models: models ?? [],
        apiKey,
      });
    }
    if (!isCloudProviderType(type)) throw new Error(`Unknown provider type: ${type}`);
    // Without a key there is no client: the provider's models can be found, but getProvider throws
    // for them.
    const instance = apiKey
      ? await connectToCloudProvider(type, { apiKey, baseURL: this.#baseUrls[type] })
      : undefined;
    // The given baseUrl is left out on purpose of the stored config. ProviderRegistry.locate takes
    // a config without one for a cloud provider and then translates old model ids.
    const config = { id, type, ...(apiKey && { apiKey }), ...(models && { models }) };
    this.#set(providerKey, config, instance);
  }

  async registerLocalServerProvider(registration: LocalServerRegistration): Promise<void> {
    const { config, instance } = await buildLocalServerProvider(registration);
    this.#set(registration.providerKey, config, instance);
  }

  /** Whether there was such a provider. */
  unregister(providerKey: string): boolean {
    // Noted even when nothing is registered under the key, because a set-up under way may be about
    // to add it.
    this.#changedMeanwhile.add(providerKey);
    return this.#registry.delete(providerKey);
  }

  /**
   * The way by which both kinds of registration reach the registry. Writing to it directly would
   * skip the note, and a set-up under way would then drop the change.
   */
  #set(providerKey: string, config: ProviderConfig, instance: ProviderInstance | undefined): void {
    this.#changedMeanwhile.add(providerKey);
    this.#registry.set(providerKey, config, instance);
  }

  // Availability

  /** Which providers there are, with those whose keys nobody has read yet. No key is read for it. */
  getProviderAvailability(): Map<string, ProviderAvailability> {
    const availability = new Map<string, ProviderAvailability>();
    // Stored keys go in first, as if nobody had read them. Only their presence is asked for, which
    // needs no open storage.
    for (const { credentialProvider, providerId, type, modelProvider } of PROVIDER_CREDENTIALS) {
      if (!this.#hasStoredKey(credentialProvider, providerId)) continue;
      availability.set(providerId, {
        id: providerId,
        type,
        models: staticModelsForProvider(modelProvider),
        credentialState: "stored",
        runtimeState: "needs-secure-storage",
        requiresSecureStorageAccess: true,
      });
    }
    // Overwrites the entry from above where the provider is registered by now. A Map keeps the
    // place of a key that is set again, so stored providers stay in front, in the order of
    // PROVIDER_CREDENTIALS.
    for (const [providerKey, config] of this.#registry.configs) {
      availability.set(providerKey, toRuntimeProviderAvailability(config));
    }
    return availability;
  }

  getDefaultProviderForAvailability(
    availability: ReadonlyMap<string, ProviderAvailability>,
  ): string | undefined {
    // The default needs only to be present; mayBePicked is asked of the others alone. Undefined
    // when none of them passes.
    return availability.has(this.defaultProvider)
      ? this.defaultProvider
      : [...availability.keys()].find(mayBePicked);
  }

  #hasStoredKey(credentialProvider: string, providerId: string): boolean {
    try {
      return this.#parts.secrets.hasSecret(credentialScope(credentialProvider));
    } catch (error) {
      this.#logger.warn("Could not read provider credential metadata", {
        providerId,
        error: messageOf(error),
      });
      // An entry that can't be checked counts as absent, so that one failure doesn't cost the user
      // the whole list.
      return false;
    }
  }

  // Models on this computer

  resolveLocalServerConfig(): Promise<LocalServerConnectionConfig | undefined> {
    return this.#localServer.resolve();
  }

  resolveExternalLocalServerConnection(): ExternalServerConnection | undefined {
    return this.#localServer.resolveExternalConnection();
  }

  resolveManagedLocalServerConfig(options: LocalServerOptions): Promise<ManagedServerConfig | undefined> {
    return this.#localServer.resolveManaged(options);
  }

  resolveLocalGemmaConfig(): Promise<LocalGemmaConfig | undefined> {
    return resolveLocalGemmaConfig(this.#localGemma, this.#parts, this.#environment);
  }

  /** Asks the user's model server anew what it has. A server that is down is an answer too. */
  async refreshLocalServerModels(): Promise<LocalServerReachability> {
    const server = this.#localServer;
    // A server that the application runs is not asked here: its last recorded state is returned,
    // or one worked out from the registry when nothing has been recorded.
    if (server.isManaged) return server.reachability ?? this.#describeManagedServer();
    let connection: ExternalServerConnection | undefined;
    try {
      connection = server.resolveExternalConnection();
    } catch (error) {
      this.#logger.warn("Local server refresh skipped - invalid configuration", { error: messageOf(error) });
      // Settings that can't be read count as configured but unreachable, so that the user sees the
      // message. The registrations stay as they are.
      return server.record({ configured: true, reachable: false, modelIds: [], error: messageOf(error) });
    }
    // Read before the server is looked at, so that the comparison below has the earlier answer to
    // go by.
    const before = server.reachability;
    const look = connection && (await server.look(connection));
    if (!look) return this.#recordSwitchedOff();
    const { found, reachability } = look;
    const { baseUrl, providerId, modelIds, error } = reachability;
    // Whoever lists models looks for the server, too.
    const isNews = before?.error !== error || String(before?.modelIds) !== String(modelIds);
    const level = isNews ? "info" : "debug";
    if (found) {
      await this.#serve(registrationsOf(found));
      // It may have been switched off meanwhile.
      if (server.isSwitchedOff) await this.#serve([]);
      this.#logger[level]("Local server models refreshed", { baseUrl, providerId, modelIds });
    } else {
      const details = { baseUrl, providerId, error };
      this.#logger[level]("Local server refresh found endpoint unreachable or empty", details);
      // A server that is down or has no models loses its registrations, so that its models are no
      // longer offered.
      await this.#serve([]);
    }
    return reachability;
  }

  getLocalServerReachability(): LocalServerReachability | undefined {
    return this.#localServer.reachability;
  }

  recordLocalServerReachability(fields: Omit<LocalServerReachability, "checkedAt">): void {
    this.#localServer.record(fields);
  }

  applyLocalServerEnabled(enabled: boolean): void {
    this.#localServer.applyEnabled(enabled);
  }

  applyLocalServerAddress(baseUrl: string | undefined): void {
    this.#localServer.applyAddress(baseUrl);
  }

  disableLocalServer(): void {
    // Takes effect at once, without waiting for the server. All keys under which a server may be
    // registered are cleared, whichever is in use.
    for (const providerKey of SERVER_KEYS) this.unregister(providerKey);
    this.#recordSwitchedOff();
  }

  /** Has exactly these be what the server has. */
  async #serve(registrations: readonly LocalServerRegistration[]): Promise<void> {
    const isServed = (key: string) => registrations.some(({ providerKey }) => providerKey === key);
    // New registrations come before removals, so a server that is still there is replaced without
    // a moment in which its models are missing. An empty list removes them all.
    for (const registration of registrations) await this.registerLocalServerProvider(registration);
    for (const providerKey of SERVER_KEYS) if (!isServed(providerKey)) this.unregister(providerKey);
  }

  #recordSwitchedOff(): LocalServerReachability {
    return this.#localServer.record({ configured: false, reachable: false, modelIds: [] });
  }

  #describeManagedServer(): LocalServerReachability {
    // The registration stands in for a look at the server. The result is not recorded, so it is
    // worked out anew each time.
    const reachable = this.hasProvider(LOCAL_SERVER_KEY);
    return { configured: true, reachable, modelIds: [], checkedAt: Date.now() };
  }

  // Keys

  validateOpenAIKey(apiKey: string): Promise<KeyValidationResult> {
    // Checked at the same address that registered clients use. This and the three methods below
    // register nothing; that is left to the caller.
    return validateProviderKey("openai", apiKey, this.#baseUrls.openai);
  }

  validateGoogleKey(apiKey: string): Promise<KeyValidationResult> {
    return validateProviderKey("google", apiKey, this.#baseUrls.google);
  }

  validateAnthropicKey(apiKey: string): Promise<KeyValidationResult> {
    return validateProviderKey("anthropic", apiKey, this.#baseUrls.anthropic);
  }

  validateXaiKey(apiKey: string): Promise<KeyValidationResult> {
    return validateProviderKey("xai", apiKey, this.#baseUrls.xai);
  }
}

function isCloudProviderType(type: string): type is CloudProviderType {
  // The cast only lets the comparison compile; a string that is no provider type at all simply
  // matches nothing.
  return PROVIDER_CREDENTIALS.some((credential) => credential.type === (type as ProviderType));
}

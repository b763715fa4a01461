import {
  LinkPreviewEvent,
  LinkPreviewIpcChannel,
  LinkPreviewRendererChannel,
  type SiteAsked,
} from "../../../../shared/channels/link-previews.ts";
import type {
  ClearedLinkPreviews,
  ClearLinkPreviewsRequest,
  FoundLinkPreview,
  GeneratedLinkPreview,
  GenerateLinkPreviewRequest,
  GetLinkPreviewRequest,
} from "../../../../shared/link-previews/link-preview-requests.ts";
import type { CentralEventBus } from "../../core/event-bus/central-event-bus.ts";
import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";
import type { ExecutionContext } from "../../database/context/execution-context.ts";
import type { DatabaseInfrastructure } from "../../database/database-infrastructure.ts";
import { actInActiveVault } from "../../database/vault/act-in-active-vault.ts";
import { openUserVault } from "../../database/vault/open-user-vault.ts";
import { toVaultId } from "../../database/vault-names.ts";
import { FileSystemAPI } from "../../filesystem/api/file-system-api.ts";
import { SubSystemBaseClass } from "../../interfaces/SubSystem/base/subsystem-base-class.ts";
import type { ActionInvocationContext } from "../action-registry/action-definition.ts";
import { getFlagCache } from "../settings/flag-cache.ts";
import { buildCacheActivityTelemetry, type CacheOutcome } from "./build-cache-activity-telemetry.ts";
import { createLinkPreviewActions } from "./create-link-preview-actions.ts";
import { LinkPreviewFetcher } from "./fetching/link-preview-fetcher.ts";
import { createLinkPreviewChannelConfig } from "./link-preview-channel-config.ts";
import { linkPreviewId } from "./link-preview-id.ts";
import { LinkPreviewService } from "./link-preview-service.ts";
import {
  DEFAULT_LINK_PREVIEW_POLICY,
  type LinkPreviewFetchPolicy,
} from "./policy/link-preview-fetch-policy.ts";
import { normalizePreviewUrl } from "./policy/normalize-preview-url.ts";
import { LinkPreviewCache } from "./stores/link-preview-cache.ts";
import { LinkPreviewResourceStore } from "./stores/link-preview-resource-store.ts";

interface ContextSource {
  getActiveUserContext(preferredVaultId?: string): Promise<ExecutionContext | undefined>;
}

/** What one request works with: its vault's previews. */
interface LinkPreviewRuntime {
  readonly ctx: ExecutionContext;
  readonly vaultId: string;
  readonly service: LinkPreviewService;
  readonly cache: LinkPreviewCache;
  readonly resourceStore: LinkPreviewResourceStore;
}

type ChannelConfig = ReturnType<typeof createLinkPreviewChannelConfig>;
type FileSystemParts = ConstructorParameters<typeof FileSystemAPI>[1];

export interface LinkPreviewOptions {
  readonly policy?: Partial<LinkPreviewFetchPolicy>;
  readonly createFetcher?: (onRequest: (url: URL) => void) => LinkPreviewFetcher;
}

/** Without it, nothing is asked of the network for previews. */
const FLAG = "link-previews-enabled";

/** Makes previews of web pages when somebody asks for them, and keeps them in the vault. */
export class LinkPreviewSubsystem extends SubSystemBaseClass<ChannelConfig> {
  readonly #logger = OTelLoggerFactory.getLogger("kestrune.services.link-preview");
  readonly #inFlight = new Map<string, Promise<GeneratedLinkPreview>>();
  readonly #options: LinkPreviewOptions;
  #contextService: ContextSource | undefined;
  #dbInfra: DatabaseInfrastructure | undefined;
  #fsInfra: FileSystemParts | undefined;

  constructor(eventBus: CentralEventBus, options: LinkPreviewOptions = {}) {
    super(eventBus, { subsystemName: "link-preview", channelConfig: createLinkPreviewChannelConfig() });
    this.#options = options;
  }

  setContextService(service: ContextSource): void {
    this.#contextService = actInActiveVault(service);
  }

  setDbInfra(infrastructure: DatabaseInfrastructure): void {
    this.#dbInfra = infrastructure;
  }

  setFileSystemInfra(infrastructure: FileSystemParts): void {
    this.#fsInfra = infrastructure;
  }

  override async initialize(): Promise<void> {
    await super.initialize();
    this.onIpcEvent(LinkPreviewIpcChannel.GENERATE, (request) => this.handleGenerate(request));
    this.onIpcEvent(LinkPreviewIpcChannel.GET, (request) => this.handleGet(request));
    this.onIpcEvent(LinkPreviewIpcChannel.CLEAR_CACHE, (request) => this.handleClearCache(request));
    this.offerActions(createLinkPreviewActions(this));
    this.publish(LinkPreviewEvent.SERVICE_INITIALIZED, { timestamp: Date.now() });
    this.#logger.info("Link preview subsystem initialized");
  }

  override async shutdown(): Promise<void> {
    this.#inFlight.clear();
    await super.shutdown();
  }

  async handleGenerate(
    request: GenerateLinkPreviewRequest,
    invocation?: Pick<ActionInvocationContext, "ctx">,
  ): Promise<GeneratedLinkPreview> {
    const runtime = await this.createRuntime(request.vaultId, invocation?.ctx);
    if (!getFlagCache().isEnabled(FLAG)) return this.#answerOffline(runtime, request);
    const key = this.inFlightKey(runtime.vaultId, request);
    const running = request.refresh ? undefined : this.#inFlight.get(key);
    if (running) return running;
    const answer = this.generateWithRuntime(runtime, request);
    this.#inFlight.set(key, answer);
    try {
      return await answer;
    } finally {
      // A later request to refresh may have taken its place.
      if (this.#inFlight.get(key) === answer) this.#inFlight.delete(key);
    }
  }

  async handleGet({ vaultId, id, sourceUrl }: GetLinkPreviewRequest): Promise<FoundLinkPreview> {
    const { cache, resourceStore } = await this.createRuntime(vaultId);
    const wanted = id || this.previewIdForSourceUrl(sourceUrl);
    const preview = wanted ? await cache.get(wanted) : undefined;
    return { preview: preview ? await resourceStore.resolvePreviewResources(preview) : null };
  }

  async handleClearCache(request: ClearLinkPreviewsRequest): Promise<ClearedLinkPreviews> {
    const { cache, resourceStore, vaultId } = await this.createRuntime(request.vaultId);
    await cache.clear();
    await resourceStore.deleteUnused();
    this.publish(LinkPreviewEvent.CACHE_INVALIDATED, { vaultId, timestamp: Date.now() });
    return { cleared: true, vaultId };
  }

  async generateWithRuntime(
    runtime: LinkPreviewRuntime,
    request: GenerateLinkPreviewRequest,
  ): Promise<GeneratedLinkPreview> {
    const { vaultId, service, resourceStore } = runtime;
    const { sourceUrl, refresh, includeRawMetadata, downloadImages = true } = request;
    const cacheOutcome = await this.detectCacheOutcome(runtime, request);
    const made = await service.generate(sourceUrl, { refresh, includeRawMetadata, downloadImages });
    const preview = await resourceStore.resolvePreviewResources(made);
    const event = preview.status === "ready" ? LinkPreviewEvent.STORED : LinkPreviewEvent.FAILED;
    this.publish(event, { preview, vaultId, timestamp: Date.now() });
    this.publish(
      LinkPreviewEvent.CACHE_ACTIVITY,
      buildCacheActivityTelemetry(vaultId, request, preview, cacheOutcome),
    );
    return { preview };
  }

  async detectCacheOutcome(
    { cache }: Pick<LinkPreviewRuntime, "cache">,
    { sourceUrl, refresh }: GenerateLinkPreviewRequest,
  ): Promise<CacheOutcome> {
    if (refresh) return "refresh";
    const id = this.previewIdForSourceUrl(sourceUrl);
    return id && (await cache.get(id)) ? "hit" : "miss";
  }

  /** For the active user, unless an action is asked for by somebody else. */
  async createRuntime(requestedVaultId?: string, actor?: ExecutionContext): Promise<LinkPreviewRuntime> {
    const contextService = this.requireContextService();
    const dbInfra = this.#dbInfra;
    const fsInfra = this.#fsInfra;
    if (!dbInfra) throw new Error("LinkPreviewSubsystem database infrastructure is not initialized");
    if (!fsInfra) throw new Error("LinkPreviewSubsystem filesystem infrastructure is not initialized");
    const ctx = actor ?? (await contextService.getActiveUserContext(requestedVaultId));
    if (!ctx) throw new Error("No active user context");
    const vaultId = this.resolveVaultId(ctx, requestedVaultId);
    if (!ctx.vaults.some(({ id }) => toVaultId(id) === vaultId)) {
      throw new Error(`Access denied to vault: ${requestedVaultId ?? vaultId}`);
    }
    const vault = await openUserVault(vaultId, {
      contextService: { getActiveUserContext: async () => ctx },
      dbInfra,
    });
    // Fails at once where the actor may not open the database.
    vault.connect();
    const cache = new LinkPreviewCache(vault);
    // Agents may write no files of a vault. Whoever lets one make a preview wants its picture, too.
    const owner = ctx.type === "user" ? ctx : await contextService.getActiveUserContext(vaultId);
    const fsApi = new FileSystemAPI(owner ?? ctx, fsInfra);
    const { maxImageBytes } = DEFAULT_LINK_PREVIEW_POLICY;
    const resourceStore = new LinkPreviewResourceStore({ vaultId, fsApi, vault, maxBytes: maxImageBytes });
    const { policy, createFetcher = (onRequest) => new LinkPreviewFetcher({ onRequest }) } = this.#options;
    const fetcher = createFetcher(({ hostname }) => this.#tellWhereItGoes(hostname));
    const service = new LinkPreviewService({ cache, resourceStore, fetcher, policy, logger: this.#logger });
    return { ctx, vaultId, service, cache, resourceStore };
  }

  resolveVaultId(ctx: ExecutionContext, requestedVaultId?: string): string {
    const vaultId = requestedVaultId ?? ctx.environment.activeVaultId ?? ctx.activeVault?.id;
    if (!vaultId) throw new Error("No active vault available for link preview generation");
    return toVaultId(vaultId);
  }

  requireContextService(): ContextSource {
    if (this.#contextService) return this.#contextService;
    throw new Error("LinkPreviewSubsystem context service is not initialized");
  }

  previewIdForSourceUrl(sourceUrl: string | undefined): string | undefined {
    if (!sourceUrl) return undefined;
    try {
      return linkPreviewId(normalizePreviewUrl(sourceUrl, DEFAULT_LINK_PREVIEW_POLICY).href);
    } catch {
      return undefined;
    }
  }

  inFlightKey(vaultId: string, { sourceUrl, refresh }: GenerateLinkPreviewRequest): string {
    const mode = refresh ? "refresh" : "cached";
    return `${vaultId}:${mode}:${this.previewIdForSourceUrl(sourceUrl) ?? sourceUrl.trim()}`;
  }

  async #answerOffline(
    { cache, resourceStore }: LinkPreviewRuntime,
    { sourceUrl, refresh }: GenerateLinkPreviewRequest,
  ): Promise<GeneratedLinkPreview> {
    const id = refresh ? undefined : this.previewIdForSourceUrl(sourceUrl);
    const known = id ? await cache.get(id) : undefined;
    if (!known) throw new Error("Previews of web pages are switched off in the settings");
    return { preview: await resourceStore.resolvePreviewResources(known) };
  }

  #tellWhereItGoes(host: string): void {
    this.publish(LinkPreviewRendererChannel.SITE_ASKED, { host } satisfies SiteAsked);
  }
}

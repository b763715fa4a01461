import type { RemotePluginContext } from "../pipeline/remote-plugin-context.ts";
import { AbstractBasePlugin } from "./abstract-base-plugin.ts";
import { ImportError, ImportErrorCode } from "./import-error.ts";
import type { PluginContext, PluginInput } from "./plugin-context.ts";

const REMOTE_FIELDS = ["credentials", "httpClient", "rateLimiter", "retryHandler", "abortSignal"] as const;
const DEFAULT_TIMEOUT_MS = 300_000;
const DEFAULT_MAX_RETRIES = 3;

/** What importers have in common that read a web service with a secret of the user. */
export abstract class AbstractRemotePlugin<Fetched = unknown, Loaded = unknown> extends AbstractBasePlugin<
  Fetched,
  Loaded
> {
  override readonly isRemote = true;
  readonly supportedTypes: readonly string[] = [];
  readonly supportsDirectory = false;
  /** Under which the user's secrets for the service are stored. */
  abstract readonly credentialScope: string;

  /** Of "api-key", "access-token" and "bearer-token". */
  abstract getRequiredCredentialKeys(): readonly string[];
  /** May leave the pages of a large account to `transform`, which then writes one after the other. */
  protected abstract fetchData(context: RemotePluginContext): Promise<Fetched>;

  /** Until the next page has arrived. */
  getTimeoutMs(): number {
    return DEFAULT_TIMEOUT_MS;
  }

  /** Of each request. */
  getMaxRetries(): number {
    return DEFAULT_MAX_RETRIES;
  }

  override async preExtract(_input: PluginInput, context: PluginContext): Promise<void> {
    const { credentials } = this.asRemoteContext(context);
    for (const key of this.getRequiredCredentialKeys()) {
      if (await credentials.hasCredential(key)) continue;
      throw new ImportError(
        ImportErrorCode.INVALID_INPUT,
        `Missing required credential '${key}' for remote plugin '${this.id}'`,
      );
    }
  }

  async extract(_input: PluginInput, context: PluginContext): Promise<Fetched> {
    return this.fetchData(this.asRemoteContext(context));
  }

  protected asRemoteContext(context: PluginContext): RemotePluginContext {
    const remote = context as RemotePluginContext;
    const missing = REMOTE_FIELDS.filter((field) => !remote[field]);
    if (missing.length === 0) return remote;
    throw new ImportError(
      ImportErrorCode.INVALID_INPUT,
      `Remote plugin '${this.id}' received a context missing: ${missing.join(", ")}. Verify that credentials are configured for this plugin.`,
    );
  }

  /**
   * To be called after the last page of each list. Lists end quietly when time is up or at their most pages, and an update
   * would delete whatever they didn't reach.
   */
  protected requireWholeDownload(
    { cancellationToken, abortSignal }: Pick<RemotePluginContext, "cancellationToken" | "abortSignal">,
    hasPagesLeft: boolean,
  ): void {
    cancellationToken.throwIfCancelled();
    if (!abortSignal.aborted && !hasPagesLeft) return;
    const reason = abortSignal.aborted ? "it took too long" : "the service has more than can be read at once";
    throw new ImportError(
      ImportErrorCode.EXTRACTION_FAILED,
      `The download ended early: ${reason}. Nothing was changed.`,
    );
  }
}

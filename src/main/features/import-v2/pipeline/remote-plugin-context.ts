import { RateLimiterService } from "../../../core/errors/rate-limit/rate-limiter-service.ts";
import { RetryHandler } from "../../../core/errors/retry-handler.ts";
import { ImportError, ImportErrorCode } from "../framework/import-error.ts";
import type { PipelineContext } from "../framework/pipeline-context.ts";
import type { PluginContext } from "../framework/plugin-context.ts";
import type { HttpClient } from "./http-client.ts";
import type { ImportPlugin } from "./import-plugin.ts";
import type { KnownBlocks } from "./known-blocks.ts";
import { StaticCredentialProvider } from "./static-credential-provider.ts";

/** What a plugin works with that reads a web service instead of files. */
export interface RemotePluginContext extends PluginContext {
  readonly credentials: StaticCredentialProvider;
  readonly httpClient: HttpClient;
  readonly rateLimiter: RateLimiterService;
  readonly retryHandler: RetryHandler;
  /** Fires when the import is cancelled, and when the plugin has taken too long. */
  readonly abortSignal: AbortSignal;
}

const DEFAULT_TIMEOUT_MS = 300_000;
const DEFAULT_MAX_RETRIES = 3;

export function buildRemotePluginContext(
  base: PluginContext,
  plugin: ImportPlugin,
  { executionContext, cancellationToken, logger }: PipelineContext,
  httpClient: HttpClient,
  knownBlocks?: KnownBlocks,
): { readonly context: RemotePluginContext; readonly cleanUp: () => void } {
  const { resolvedCredentials } = executionContext;
  if (!resolvedCredentials) {
    throw new ImportError(
      ImportErrorCode.INVALID_INPUT,
      `Remote plugin '${plugin.id}' requires credentials but none were resolved. Please configure API credentials in Settings.`,
    );
  }
  const timeoutMs = plugin.getTimeoutMs?.() ?? DEFAULT_TIMEOUT_MS;
  const maxRetries = plugin.getMaxRetries?.() ?? DEFAULT_MAX_RETRIES;
  const cancellation = new AbortController();
  const cleanUp = cancellationToken.onCancel((reason) =>
    cancellation.abort(new Error(reason ?? "Import cancelled")),
  );
  const context: RemotePluginContext = {
    ...base,
    credentials: new StaticCredentialProvider(resolvedCredentials),
    httpClient,
    rateLimiter: new RateLimiterService(),
    retryHandler: new RetryHandler({ maxRetries }),
    abortSignal: AbortSignal.any([cancellation.signal, AbortSignal.timeout(timeoutMs)]),
    ...(knownBlocks && { knownBlocks }),
  };
  const credentialCount = Object.keys(resolvedCredentials).length;
  logger.debug("Built RemotePluginContext for remote plugin", {
    pluginId: plugin.id,
    credentialCount,
    timeoutMs,
    maxRetries,
  });
  return { context, cleanUp };
}

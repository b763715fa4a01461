import { RateLimiterService } from "../../../core/errors/rate-limit/rate-limiter-service.ts";
import type { RetryHandler } from "../../../core/errors/retry-handler.ts";
import { ImportError, ImportErrorCode } from "../framework/import-error.ts";
import type { PipelineContext } from "../framework/pipeline-context.ts";
import type { PluginContext } from "../framework/plugin-context.ts";
import { DownloadClock } from "./download-clock.ts";
import { DownloadRetryHandler } from "./download-retry-handler.ts";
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
  /** Fires when the import is cancelled, and when the next page takes too long. */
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
  const clock = new DownloadClock(timeoutMs);
  const forgetCancellation = cancellationToken.onCancel((reason) =>
    cancellation.abort(new Error(reason ?? "Import cancelled")),
  );
  const cleanUp = () => {
    forgetCancellation();
    clock.stop();
  };
  let progress: Parameters<PluginContext["emitProgress"]> = [0, "Fetching"];
  const tellWait = (wait?: string) => base.emitProgress(progress[0], wait ?? progress[1]);
  const context: RemotePluginContext = {
    ...base,
    emitProgress: (...latest) => {
      progress = latest;
      base.emitProgress(...latest);
    },
    credentials: new StaticCredentialProvider(resolvedCredentials),
    httpClient,
    rateLimiter: new RateLimiterService(),
    retryHandler: new DownloadRetryHandler(maxRetries, clock, tellWait),
    abortSignal: AbortSignal.any([cancellation.signal, clock.signal]),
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

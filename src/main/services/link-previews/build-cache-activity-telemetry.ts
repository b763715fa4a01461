/*
 * Turns a finished preview, and the way the cache treated its request, into one flat record of
 * activity. Options that the request leaves out are recorded by their defaults: pictures wanted,
 * no refresh.
 */
import type { LinkPreview } from "../../../../shared/link-previews/link-preview.ts";
import type { GenerateLinkPreviewRequest } from "../../../../shared/link-previews/link-preview-requests.ts";

export type CacheOutcome = "hit" | "miss" | "refresh";

/** How a preview came about. It tells nothing of the page but its host. */
export interface LinkPreviewCacheActivity {
  readonly vaultId: string;
  readonly timestamp: number;
  readonly host: string;
  readonly status: LinkPreview["status"];
  readonly errorCode: string | undefined;
  readonly cacheOutcome: CacheOutcome;
  readonly result: "served" | "served-failure" | "generated" | "failed";
  readonly downloadImages: boolean;
  readonly refresh: boolean;
}

export function buildCacheActivityTelemetry(
  vaultId: string,
  { downloadImages = true, refresh = false }: GenerateLinkPreviewRequest,
  { finalUrl, status, errorCode }: LinkPreview,
  cacheOutcome: CacheOutcome,
): LinkPreviewCacheActivity {
  const isReady = status === "ready";
  const isServed = cacheOutcome === "hit";
  // URL.parse gives null for an address it can't read instead of throwing, so the host is then
  // empty.
  const host = URL.parse(finalUrl)?.hostname ?? "";
  // Only a hit counts as served. A hit on a blocked preview gives "served-failure", a refresh that
  // ends in an error "failed".
  const result = isServed ? (isReady ? "served" : "served-failure") : isReady ? "generated" : "failed";
  return {
    vaultId,
    timestamp: Date.now(),
    host,
    status,
    errorCode,
    cacheOutcome,
    result,
    downloadImages,
    refresh,
  };
}

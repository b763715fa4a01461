/** Which pages and pictures may be fetched for previews, and at what expense. */
export interface LinkPreviewFetchPolicy {
  /** With their colons. */
  readonly allowedProtocols: readonly string[];
  /** For an address that names no protocol. */
  readonly preferHttps: boolean;
  /** Each stands for the names below it, too. If there is a list, no other host is asked. */
  readonly allowedHostnames?: readonly string[] | undefined;
  readonly blockedHostnames?: readonly string[] | undefined;
  readonly allowLocalhost: boolean;
  readonly allowPrivateIpRanges: boolean;
  readonly maxRedirects: number;
  /** For a whole fetch, with its redirects. */
  readonly timeoutMs: number;
  readonly maxHtmlBytes: number;
  readonly maxImageBytes: number;
  readonly userAgent: string;
  readonly requestHeaders: Readonly<Record<string, string>>;
  readonly sendCookies: boolean;
  readonly sendAuthHeaders: boolean;
  readonly cacheSuccessTtlMs: number;
  readonly cacheFailureTtlMs: number;
}

const HOUR_MS = 3_600_000;

export const DEFAULT_LINK_PREVIEW_POLICY: LinkPreviewFetchPolicy = {
  allowedProtocols: ["https:", "http:"],
  preferHttps: true,
  allowLocalhost: false,
  allowPrivateIpRanges: false,
  maxRedirects: 5,
  // Page and pictures together have to fit into the time that an action has.
  timeoutMs: 4_000,
  // A thread needs some seconds to read that much.
  maxHtmlBytes: 1_500_000,
  maxImageBytes: 5_000_000,
  userAgent: "Mozilla/5.0 (compatible; Kestrune; link preview)",
  requestHeaders: {},
  sendCookies: false,
  sendAuthHeaders: false,
  // Nobody renews a preview but the person who asked for it.
  cacheSuccessTtlMs: 365 * 24 * HOUR_MS,
  cacheFailureTtlMs: HOUR_MS,
};

export function mergePolicies(
  base: LinkPreviewFetchPolicy,
  changes: Partial<LinkPreviewFetchPolicy> = {},
): LinkPreviewFetchPolicy {
  const given = Object.entries(changes).filter(([, value]) => value !== undefined);
  return { ...base, ...Object.fromEntries(given) };
}

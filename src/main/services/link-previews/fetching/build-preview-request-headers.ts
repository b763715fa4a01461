/*
 * Builds the headers of one preview request from three defaults and those that the policy adds.
 * Credentials go along only where the policy's switches allow it.
 */
import type { LinkPreviewFetchPolicy } from "../policy/link-preview-fetch-policy.ts";

/** They are the connection's own matter, or would have the answer come in a form that nobody reads. */
const NEVER_PASSED_ON: ReadonlySet<string> = new Set([
  "accept-encoding",
  "connection",
  "content-length",
  "expect",
  "host",
  "keep-alive",
  "proxy-connection",
  "range",
  "te",
  "trailer",
  "transfer-encoding",
  "upgrade",
]);

export function buildPreviewRequestHeaders(
  policy: Pick<LinkPreviewFetchPolicy, "userAgent" | "requestHeaders" | "sendCookies" | "sendAuthHeaders">,
  accept: string,
): Record<string, string> {
  const headers = new Map([
    ["accept", { name: "Accept", value: accept }],
    ["accept-language", { name: "Accept-Language", value: "en-US,en;q=0.9" }],
    ["user-agent", { name: "User-Agent", value: policy.userAgent }],
  ]);
  for (const [name, value] of Object.entries(policy.requestHeaders)) {
    // Names of headers ignore case, so the lower-case key lets a policy's "accept-language"
    // replace the default "Accept-Language" instead of being sent beside it. The policy's own
    // spelling is kept.
    const key = name.toLowerCase();
    if (NEVER_PASSED_ON.has(key)) continue;
    if (key === "cookie" && !policy.sendCookies) continue;
    // The ending covers both Authorization and Proxy-Authorization.
    if (key.endsWith("authorization") && !policy.sendAuthHeaders) continue;
    headers.set(key, { name, value });
  }
  return Object.fromEntries([...headers.values()].map(({ name, value }) => [name, value]));
}

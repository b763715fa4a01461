import { lookup } from "node:dns/promises";
import { isIP } from "node:net";
import { isLocalhostName, isLoopbackAddress, isPrivateOrReservedAddress } from "./ip-addresses.ts";
import { LinkPreviewError, type LinkPreviewErrorCode } from "./link-preview-error.ts";
import type { LinkPreviewFetchPolicy } from "./link-preview-fetch-policy.ts";

/** All addresses of a host name. */
export type ResolveAddresses = (host: string) => Promise<readonly string[]>;

/** Asks the operating system. */
export const lookUpAddresses: ResolveAddresses = async (host) =>
  // Where IPv6 is set up but leads nowhere, its addresses would take up the time that a fetch has.
  (await lookup(host, { all: true, order: "ipv4first" })).map(({ address }) => address);

/**
 * The addresses that a connection to the host of this URL may use. All of them have to be harmless: whoever owns the
 * name could otherwise lead the way into the network that this computer is in.
 */
export async function resolveAllowedAddresses(
  url: URL,
  policy: LinkPreviewFetchPolicy,
  resolve: ResolveAddresses = lookUpAddresses,
): Promise<readonly string[]> {
  const host = toPlainHost(url.hostname);
  const refuse = (message: string, code: LinkPreviewErrorCode, cause?: unknown): never => {
    throw new LinkPreviewError(message, code, { url: url.href, cause });
  };
  if (policy.allowedHostnames && !matchesHost(host, policy.allowedHostnames)) {
    refuse(`Hostname is not allowed: ${host}`, "HOST_NOT_ALLOWED");
  }
  if (policy.blockedHostnames && matchesHost(host, policy.blockedHostnames)) {
    refuse(`Hostname is blocked: ${host}`, "BLOCKED_HOST");
  }
  const isLocal = isLocalhostName(host) || (isIP(host) !== 0 && isLoopbackAddress(host));
  if (isLocal && !policy.allowLocalhost) refuse(`Localhost is not allowed: ${host}`, "LOCALHOST");
  if (isIP(host)) {
    if (isPrivateOrReservedAddress(host) && !policy.allowPrivateIpRanges) {
      refuse(`Private or reserved address is not allowed: ${host}`, "PRIVATE_NETWORK");
    }
    return [host];
  }
  const answers = await resolve(host).catch((error: unknown) =>
    refuse(`DNS lookup failed for ${host}`, "DNS_LOOKUP_FAILED", error),
  );
  if (answers.length === 0) refuse(`DNS lookup returned no addresses for ${host}`, "DNS_LOOKUP_FAILED");
  for (const answer of answers) {
    const address = toPlainHost(answer);
    if (!isIP(address)) refuse(`DNS lookup returned a non-IP address: ${answer}`, "DNS_LOOKUP_FAILED");
    if (isLoopbackAddress(address) && !policy.allowLocalhost) {
      refuse(`Resolved to localhost: ${address}`, "LOCALHOST");
    }
    if (isPrivateOrReservedAddress(address) && !policy.allowPrivateIpRanges) {
      refuse(`Resolved to private or reserved address: ${address}`, "PRIVATE_NETWORK");
    }
  }
  return answers.map(toPlainHost);
}

/** Without the brackets of an IPv6 address. */
function toPlainHost(host: string): string {
  return host.replace(/^\[(.*)\]$/, "$1").toLowerCase();
}

function matchesHost(host: string, entries: readonly string[]): boolean {
  const name = host.replace(/\.$/, "");
  return entries.some((entry) => {
    const wanted = toPlainHost(entry.trim()).replace(/\.$/, "");
    return name === wanted || name.endsWith(`.${wanted}`);
  });
}

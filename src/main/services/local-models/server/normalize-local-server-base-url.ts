import { isLoopbackHost } from "../../../../../shared/models/loopback-host.ts";

export interface LocalServerBaseUrlInput {
  readonly value: string;
  /** The value's name in error messages. */
  readonly label?: string;
  /** On unless it is false: what goes to a local server must not leave the computer. */
  readonly requireLoopback?: boolean;
}

/** The address of a local model server without what would make two of it. Undefined for an empty one. */
export function normalizeLocalServerBaseUrl({
  value,
  label = "local server base URL",
  requireLoopback = true,
}: LocalServerBaseUrlInput): string | undefined {
  const address = value.trim();
  if (!address) return undefined;
  const url = URL.parse(address);
  if (!url)
    throw new Error(`${label} must be an absolute http(s) URL. Received: ${withoutCredentials(address)}`);
  if (url.protocol !== "http:" && url.protocol !== "https:") {
    throw new Error(`${label} must use http or https. Received: ${withoutCredentials(address)}`);
  }
  if (url.username || url.password) {
    throw new Error(`${label} must not include username or password credentials.`);
  }
  // An empty query or fragment leaves only its mark.
  if (/[?#]/.test(url.href)) throw new Error(`${label} must not include query parameters or fragments.`);
  if (requireLoopback && !isLoopbackHost(url.hostname)) {
    throw new Error(`${label} must point at a loopback host, such as localhost or 127.0.0.1.`);
  }
  return url.href.replace(/\/+$/, "");
}

function withoutCredentials(address: string): string {
  return address.replace(/\/\/[^/@]*@/, "//");
}

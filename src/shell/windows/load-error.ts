import type { LoadFailure } from "../api/page.ts";

/** The browser's numbers for its network errors. */
const CODES: Readonly<Record<string, number>> = {
  ERR_FAILED: -2,
  ERR_ABORTED: -3,
  ERR_FILE_NOT_FOUND: -6,
  ERR_TIMED_OUT: -7,
  ERR_ACCESS_DENIED: -10,
  ERR_BLOCKED_BY_CLIENT: -20,
  ERR_NETWORK_CHANGED: -21,
  ERR_BLOCKED_BY_RESPONSE: -27,
  ERR_CONNECTION_CLOSED: -100,
  ERR_CONNECTION_RESET: -101,
  ERR_CONNECTION_REFUSED: -102,
  ERR_CONNECTION_ABORTED: -103,
  ERR_CONNECTION_FAILED: -104,
  ERR_NAME_NOT_RESOLVED: -105,
  ERR_INTERNET_DISCONNECTED: -106,
  ERR_SSL_PROTOCOL_ERROR: -107,
  ERR_ADDRESS_UNREACHABLE: -109,
  ERR_TUNNEL_CONNECTION_FAILED: -111,
  ERR_CONNECTION_TIMED_OUT: -118,
  ERR_PROXY_CONNECTION_FAILED: -130,
  ERR_NAME_RESOLUTION_FAILED: -137,
  ERR_CERT_COMMON_NAME_INVALID: -200,
  ERR_CERT_DATE_INVALID: -201,
  ERR_CERT_AUTHORITY_INVALID: -202,
  ERR_CERT_REVOKED: -206,
  ERR_CERT_INVALID: -207,
  ERR_INVALID_URL: -300,
  ERR_DISALLOWED_URL_SCHEME: -301,
  ERR_UNKNOWN_URL_SCHEME: -302,
  ERR_TOO_MANY_REDIRECTS: -310,
  ERR_UNSAFE_PORT: -312,
  ERR_INVALID_RESPONSE: -320,
  ERR_EMPTY_RESPONSE: -324,
};

/** A document that could not be loaded. */
export class LoadError extends Error implements LoadFailure {
  override readonly name = "LoadError";
  readonly code: number;
  readonly description: string;
  readonly url: string;
  readonly isMainFrame: boolean;

  /** The description is the browser's own name of the error, as in "ERR_NAME_NOT_RESOLVED". */
  constructor(description: string, url: string, isMainFrame = true) {
    // A message may be logged: an address's query can hold a login.
    super(`${description} while loading ${url.split("?")[0]?.slice(0, 200)}`);
    this.code = CODES[description] ?? CODES.ERR_FAILED!;
    this.description = description;
    this.url = url;
    this.isMainFrame = isMainFrame;
  }
}

/** The browser's name for a reason of the protocol: "NameNotResolved" is "ERR_NAME_NOT_RESOLVED". */
export function errorNameOf(reason: string): string {
  return `ERR_${reason.replace(/(?<=[a-z])(?=[A-Z])/g, "_").toUpperCase()}`;
}

import { RAINDROP_USER_URL } from "../../../features/import-v2/plugins/raindrop/api/raindrop-addresses.ts";
import { V2_AUTH_URL } from "../../../features/import-v2/plugins/readwise/api/readwise-addresses.ts";

export interface TokenVerificationEntry {
  readonly buildUrl: (token: string) => string;
  readonly buildHeaders: (token: string) => Record<string, string>;
  /** The HTTP status that only a valid token gets. */
  readonly expectedStatus: number;
}

/** How a service can be asked whether it takes a token. */
export function getTokenVerificationEntry(service: string): TokenVerificationEntry | undefined {
  switch (service.toLowerCase()) {
    case "readwise":
      return {
        buildUrl: () => V2_AUTH_URL,
        buildHeaders: (token) => ({ Authorization: `Token ${token}` }),
        expectedStatus: 204,
      };
    case "raindrop":
      return {
        buildUrl: () => RAINDROP_USER_URL,
        buildHeaders: (token) => ({ Authorization: `Bearer ${token}` }),
        expectedStatus: 200,
      };
    default:
      return undefined;
  }
}

export interface TokenVerdict {
  readonly valid: boolean;
  readonly error?: string;
}

const TIMEOUT_MS = 5_000;
const INVALID: TokenVerdict = { valid: false, error: "Token is invalid or expired" };

/** Fails only when the service can't be reached. */
export async function verifyToken(token: string, entry: TokenVerificationEntry): Promise<TokenVerdict> {
  const headers = toHeaders(entry.buildHeaders(token));
  if (!headers) return INVALID;
  const timeout = AbortSignal.timeout(TIMEOUT_MS);
  try {
    const response = await fetch(entry.buildUrl(token), { headers, signal: timeout });
    return response.status === entry.expectedStatus ? { valid: true } : INVALID;
  } catch (error) {
    if (timeout.aborted) return { valid: false, error: "Verification timed out" };
    throw error;
  }
}

// A token that no header can carry is none. The error would repeat it.
function toHeaders(fields: Record<string, string>): Headers | undefined {
  try {
    return new Headers(fields);
  } catch {
    return undefined;
  }
}

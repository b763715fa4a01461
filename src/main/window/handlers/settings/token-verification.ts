import { recordOf } from "../../../../../shared/values.ts";
import { HttpError } from "../../../core/errors/http-error.ts";
import { TimeoutError } from "../../../core/errors/timeout-error.ts";
import { judgeAnswer } from "../../../features/import-v2/framework/judge-answer.ts";
import { HttpClient } from "../../../features/import-v2/pipeline/http-client.ts";
import { RAINDROP_USER_URL } from "../../../features/import-v2/plugins/raindrop/api/raindrop-addresses.ts";
import { V2_AUTH_URL } from "../../../features/import-v2/plugins/readwise/api/readwise-addresses.ts";

export interface TokenVerificationEntry {
  readonly buildUrl: (token: string) => string;
  readonly buildHeaders: (token: string) => Record<string, string>;
  /** The HTTP status that only a valid token gets. */
  readonly expectedStatus: number;
  /** Whether the answer is the service's own: some networks answer in its place until one has signed in to them. */
  readonly isGenuine?: (body: unknown) => boolean;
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
        isGenuine: (body) => recordOf(body).result === true,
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
  const { buildUrl, buildHeaders, expectedStatus, isGenuine = () => true } = entry;
  const headers = buildHeaders(token);
  if (!canBeSent(headers)) return INVALID;
  const client = new HttpClient({ timeout: TIMEOUT_MS });
  const answer = await client
    .request({ method: "GET", url: buildUrl(token), headers })
    .catch((error: Error) => error);
  if (answer instanceof TimeoutError) return { valid: false, error: "Verification timed out" };
  if (answer instanceof Error && !(answer instanceof HttpError)) throw answer;
  const verdict = judgeAnswer(answer);
  if (verdict === "refuses-token") return INVALID;
  if (verdict === "passes" || verdict === "out-of-order") {
    return { valid: false, error: "Service is unavailable" };
  }
  const isValid = answer.status === expectedStatus && isGenuine(answer.body);
  return isValid ? { valid: true } : { valid: false, error: "Unexpected answer to the token" };
}

// A token that no header can carry is none. The error would repeat it.
function canBeSent(fields: Record<string, string>): boolean {
  try {
    return Boolean(new Headers(fields));
  } catch {
    return false;
  }
}

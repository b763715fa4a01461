/*
 * Builds the address where the user signs in with Google, trades the returned code for tokens,
 * refreshes, checks and revokes tokens, and reads who the user is. The verifier given to
 * getAuthUrl must be given to exchangeCodeForTokens again, since Google compares it with the
 * challenge. Most operations go through #request, which logs a failure and throws it on;
 * validateToken sends its own request and answers false instead. Credentials are returned, and
 * storing them is left to the caller.
 */
import { z } from "zod";
import { BaseOAuthProvider } from "./base-oauth-provider.ts";
import type { GoogleOAuthSettings, OAuthEndpoints } from "./google-oauth-settings.ts";
import type { OAuthCredentials } from "./oauth-records.ts";
import type { OAuthStorage } from "./oauth-storage.ts";
import { parseJsonRecord } from "./parse-json-record.ts";

/**
 * A scope that is not a key here is passed on as it stands, so callers may mix short and full
 * names.
 */
const FULL_SCOPES: ReadonlyMap<string, string> = new Map([
  ["email", "https://www.googleapis.com/auth/userinfo.email"],
  ["profile", "https://www.googleapis.com/auth/userinfo.profile"],
  ["openid", "openid"],
]);

/**
 * Only the access token is required, and an empty one is refused. Coercion lets expires_in arrive
 * as "3600" as well as 3600.
 */
const TokenAnswerSchema = z.object({
  access_token: z.string().min(1),
  refresh_token: z.string().optional(),
  /** Seconds. */
  expires_in: z.coerce.number().optional(),
  token_type: z.string().optional(),
  scope: z.string().optional(),
  id_token: z.string().optional(),
});

const TokenInfoSchema = z.object({
  expires_in: z.coerce.number().optional(),
  audience: z.string().optional(),
  issued_to: z.string().optional(),
});

/**
 * Both are optional, so JSON without either still parses and findReason falls back to the whole
 * body.
 */
const ErrorAnswerSchema = z.object({
  error: z.string().optional(),
  error_description: z.string().optional(),
});

/**
 * Only the id is required. The channel configuration uses this schema for the account in a
 * response, so a change here also changes what that response may hold.
 */
export const GoogleUserInfoSchema = z.object({
  id: z.string(),
  email: z.string().optional(),
  verified_email: z.boolean().optional(),
  name: z.string().optional(),
  given_name: z.string().optional(),
  family_name: z.string().optional(),
  picture: z.string().optional(),
  locale: z.string().optional(),
});

export type GoogleUserInfo = z.infer<typeof GoogleUserInfoSchema>;

/** On the host that also tells who the user is. */
const TOKEN_INFO_PATH = "/oauth2/v1/tokeninfo";

/**
 * These names become part of log lines and error messages, and reportRefusal compares against
 * "Token exchange", so rewording one changes more than its text.
 */
type Operation = "Token exchange" | "Token refresh" | "Token revocation" | "User info retrieval";

/** Signs the user in with Google and keeps the tokens alive; every operation is one request. */
export class GoogleOAuthProvider extends BaseOAuthProvider {
  readonly #endpoints: OAuthEndpoints;

  constructor({ config, endpoints }: GoogleOAuthSettings, storage: OAuthStorage) {
    super(config, storage);
    this.#endpoints = endpoints;
  }

  async getAuthUrl(scopes: readonly string[], state: string, codeVerifier: string): Promise<string> {
    const { clientId, redirectUri } = this.getConfig();
    const query = this.buildQueryString({
      client_id: clientId,
      redirect_uri: redirectUri,
      response_type: "code",
      scope: scopes.map((scope) => FULL_SCOPES.get(scope) ?? scope),
      state,
      code_challenge: this.generateCodeChallenge(codeVerifier),
      code_challenge_method: "S256",
      // Google grants a refresh token only for these two.
      access_type: "offline",
      prompt: "consent",
    });
    return `${this.#endpoints.auth}?${query}`;
  }

  async exchangeCodeForTokens(code: string, codeVerifier: string): Promise<OAuthCredentials> {
    const { clientId, clientSecret, redirectUri } = this.getConfig();
    // An unset or empty secret adds no field at all. The redirect address has to equal the one
    // sent by getAuthUrl, which holds because both come from the same configuration.
    const form = {
      client_id: clientId,
      code,
      code_verifier: codeVerifier,
      grant_type: "authorization_code",
      redirect_uri: redirectUri,
      ...(clientSecret && { client_secret: clientSecret }),
    };
    return this.#post("Token exchange", this.#endpoints.token, form, (body) => {
      const answer = parseJsonRecord(body, TokenAnswerSchema);
      // Added here because toCredentials leaves the id token out; a refresh returns none.
      return { ...toCredentials(answer), idToken: answer.id_token };
    });
  }

  async refreshAccessToken(refreshToken: string): Promise<OAuthCredentials> {
    const { clientId, clientSecret = "" } = this.getConfig();
    const form = {
      client_id: clientId,
      client_secret: clientSecret,
      refresh_token: refreshToken,
      grant_type: "refresh_token",
    };
    return this.#post("Token refresh", this.#endpoints.token, form, (body) => {
      const credentials = toCredentials(parseJsonRecord(body, TokenAnswerSchema));
      // An answer to a refresh may come without a new refresh token. The old one is then kept, or
      // the caller would store credentials that cannot be refreshed again.
      return { ...credentials, refreshToken: credentials.refreshToken || refreshToken };
    });
  }

  /** Takes either token; revoking one ends both. */
  async revokeToken(token: string): Promise<void> {
    // The body is ignored: a good status is all that counts as success.
    await this.#post("Token revocation", this.#endpoints.revoke, { token }, () => {});
  }

  async validateToken(accessToken: string): Promise<boolean> {
    try {
      // The leading slash replaces the whole path and keeps the host: /oauth2/v2/userinfo becomes
      // /oauth2/v1/tokeninfo.
      const address = new URL(TOKEN_INFO_PATH, this.#endpoints.userInfo);
      const response = await fetch(`${address}?access_token=${encodeURIComponent(accessToken)}`);
      if (!response.ok) return false;
      const info = parseJsonRecord(await response.text(), TokenInfoSchema);
      // A missing lifetime is not held against the token; 0 or less is.
      if (info.expires_in !== undefined && info.expires_in <= 0) return false;
      // A token that Google accepts but that was issued to another application is not valid here.
      return [info.audience, info.issued_to].includes(this.getConfig().clientId);
    } catch (error) {
      console.error("[GoogleOAuthProvider] Token validation error:", error);
      // A network failure ends here too, so false means that the token could not be confirmed, not
      // that it has surely expired.
      return false;
    }
  }

  async getUserInfo(accessToken: string): Promise<GoogleUserInfo> {
    const headers = { Authorization: `Bearer ${accessToken}` };
    return this.#request("User info retrieval", this.#endpoints.userInfo, { headers }, (body) =>
      parseJsonRecord(body, GoogleUserInfoSchema),
    );
  }

  #post<Result>(
    operation: Operation,
    address: string,
    form: Readonly<Record<string, string>>,
    read: (body: string) => Result,
  ): Promise<Result> {
    const headers = { "Content-Type": "application/x-www-form-urlencoded" };
    const body = this.buildQueryString(form);
    return this.#request(operation, address, { method: "POST", headers, body }, read);
  }

  /**
   * Since read runs inside the try, an answer with a good status but the wrong shape is logged and
   * thrown just like a refusal.
   */
  async #request<Result>(
    operation: Operation,
    address: string,
    request: RequestInit,
    read: (body: string) => Result,
  ): Promise<Result> {
    try {
      const response = await fetch(address, request);
      // Read before the status is examined, because a refusal is explained with the body as well.
      const body = await response.text();
      // This throw is caught just below, so a refusal is logged twice: once with the body and once
      // as the error.
      if (!response.ok) throw reportRefusal(operation, response, body);
      return read(body);
    } catch (error) {
      console.error(`[GoogleOAuthProvider] ${operation} error:`, error);
      throw error;
    }
  }
}

function toCredentials(answer: z.infer<typeof TokenAnswerSchema>): OAuthCredentials {
  // Google gives a lifetime in seconds, which becomes a moment in milliseconds: 3600 means now
  // plus 3,600,000.
  return {
    accessToken: answer.access_token,
    refreshToken: answer.refresh_token,
    expiresAt: answer.expires_in ? Date.now() + answer.expires_in * 1000 : undefined,
    tokenType: answer.token_type || "Bearer",
    scope: answer.scope,
  };
}

function reportRefusal(operation: Operation, { status, statusText }: Response, body: string): Error {
  const isExchange = operation === "Token exchange";
  const details = isExchange ? { status, statusText, error: body } : body;
  console.error(`[GoogleOAuthProvider] ${operation} failed:`, details);
  // A refused refresh reads "Google token refresh failed: 400 Bad Request". Only for the exchange
  // does the reason follow; for the others the body goes to the log alone.
  const failure = `Google ${operation[0]!.toLowerCase()}${operation.slice(1)} failed: ${status} ${statusText}`;
  return new Error(isExchange ? `${failure} - ${findReason(body)}` : failure);
}

function findReason(body: string): string {
  try {
    const { error, error_description } = parseJsonRecord(body, ErrorAnswerSchema);
    return error_description || error || body;
  } catch {
    // The body was not usable JSON, perhaps an HTML page, so its text serves as the reason.
    return body;
  }
}

import { createServer, type Server } from "node:http";
import type { AddressInfo } from "node:net";
import Provider from "oidc-provider";
import type { GoogleOAuthSettings } from "../google-oauth-settings.ts";
import { oauthRedirectUri } from "../oauth-redirect.ts";

const CLIENT = { id: "kestrune-test", secret: "test-secret" };

/**
 * A certified OAuth server on the loopback address: it demands PKCE, accepts each code and each refresh token once,
 * and ends a sign-in whose code or token is used again. The user signs in under any name.
 */
export class OAuthTestServer {
  /** Seconds. */
  accessTokenLifetime = 3600;
  /** Called when tokens have been issued and are not yet on their way. */
  onTokens: (() => unknown) | undefined;
  readonly settings: GoogleOAuthSettings;
  readonly #server: Server;

  private constructor(server: Server) {
    this.#server = server;
    const issuer = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
    this.settings = {
      config: { clientId: CLIENT.id, clientSecret: CLIENT.secret, redirectUri: oauthRedirectUri("google") },
      endpoints: {
        auth: `${issuer}/auth`,
        token: `${issuer}/token`,
        revoke: `${issuer}/revoke`,
        userInfo: `${issuer}/oauth2/v2/userinfo`,
      },
    };
    server.on("request", this.#createProvider(issuer).callback());
  }

  static async start(): Promise<OAuthTestServer> {
    const server = createServer();
    await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
    return new OAuthTestServer(server);
  }

  close(): void {
    this.#server.close();
    this.#server.closeAllConnections();
  }

  #createProvider(issuer: string): Provider {
    const provider = new Provider(issuer, {
      clients: [
        {
          client_id: CLIENT.id,
          client_secret: CLIENT.secret,
          redirect_uris: [this.settings.config.redirectUri],
          grant_types: ["authorization_code", "refresh_token"],
          token_endpoint_auth_method: "client_secret_post",
        },
      ],
      pkce: { required: () => true },
      cookies: { keys: ["test"] },
      findAccount: (_context, accountId) => ({ accountId, claims: () => ({ sub: accountId }) }),
      issueRefreshToken: () => true,
      rotateRefreshToken: true,
      ttl: {
        AccessToken: () => this.accessTokenLifetime,
        Grant: 3600,
        IdToken: 3600,
        Interaction: 3600,
        RefreshToken: 3600,
        Session: 3600,
      },
    });
    provider.use(async (context, next) => {
      await next();
      if (context.path === "/token") await this.onTokens?.();
    });
    provider.use(answerLikeGoogle(provider));
    return provider;
  }
}

/** What Google offers beside the standard. */
function answerLikeGoogle(provider: Provider): Parameters<Provider["use"]>[0] {
  return async (context, next) => {
    if (context.path === "/oauth2/v2/userinfo") {
      const token = await provider.AccessToken.find(context.get("authorization").replace("Bearer ", ""));
      if (token) context.body = { id: token.accountId, email: `${token.accountId}@example.org` };
      else context.status = 401;
    } else if (context.path === "/oauth2/v1/tokeninfo") {
      const token = await provider.AccessToken.find(String(context.query.access_token));
      if (token) context.body = { audience: token.clientId, expires_in: token.remainingTTL };
      else context.status = 400;
    } else if (context.path === "/revoke") {
      const form = new URLSearchParams(
        await context.req.setEncoding("utf8").reduce((text, part) => text + part, ""),
      );
      const token = await provider.RefreshToken.find(form.get("token") ?? "");
      if (!token?.grantId) {
        context.status = 400;
        return;
      }
      await provider.AccessToken.revokeByGrantId(token.grantId);
      await provider.RefreshToken.revokeByGrantId(token.grantId);
      context.status = 200;
    } else {
      await next();
    }
  };
}

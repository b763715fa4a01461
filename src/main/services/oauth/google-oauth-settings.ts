import type { OAuthProviderConfig } from "./base-oauth-provider.ts";
import { oauthRedirectUri } from "./oauth-redirect.ts";

export interface OAuthEndpoints {
  readonly auth: string;
  readonly token: string;
  readonly revoke: string;
  readonly userInfo: string;
}

export interface GoogleOAuthSettings {
  readonly config: OAuthProviderConfig;
  readonly endpoints: OAuthEndpoints;
}

/**
 * The client that Google knows this application by comes from `KESTRUNE_GOOGLE_CLIENT_ID` and
 * `KESTRUNE_GOOGLE_CLIENT_SECRET`. Without an id nobody can sign in with Google.
 */
export function readGoogleOAuthSettings(): GoogleOAuthSettings {
  return {
    config: {
      clientId: process.env.KESTRUNE_GOOGLE_CLIENT_ID ?? "",
      clientSecret: process.env.KESTRUNE_GOOGLE_CLIENT_SECRET,
      redirectUri: oauthRedirectUri("google"),
    },
    endpoints: {
      auth: "https://accounts.google.com/o/oauth2/v2/auth",
      token: "https://oauth2.googleapis.com/token",
      revoke: "https://oauth2.googleapis.com/revoke",
      userInfo: "https://www.googleapis.com/oauth2/v2/userinfo",
    },
  };
}

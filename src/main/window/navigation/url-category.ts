import { PAGE_ORIGIN } from "../../../../shared/page-address.ts";
import { oauthRedirectUri } from "../../services/oauth/oauth-redirect.ts";
import { PRODUCT_SCHEME } from "../links/product-scheme.ts";

/** Who an address concerns. */
export type UrlCategory = "internal" | "oauth-google" | "oauth-github" | "protocol" | "external";

/** Those of a development server and of the application's own pages. */
const INTERNAL_HOSTS = ["localhost", "127.0.0.1", new URL(PAGE_ORIGIN).hostname];

const OAUTH_PROVIDERS = ["google", "github"] as const;

export type OAuthProvider = (typeof OAUTH_PROVIDERS)[number];

export function categorizeUrl(address: string): UrlCategory {
  const url = URL.parse(address);
  if (!url) return "external";
  if (url.protocol === `${PRODUCT_SCHEME}:`) return "protocol";
  const provider = OAUTH_PROVIDERS.find((name) => address.startsWith(oauthRedirectUri(name)));
  if (provider) return `oauth-${provider}`;
  return INTERNAL_HOSTS.includes(url.hostname) ? "internal" : "external";
}

export function oauthProviderOf(category: UrlCategory): OAuthProvider | undefined {
  return OAUTH_PROVIDERS.find((name) => category === `oauth-${name}`);
}

/** What a log may say of an address: that of a sign-in carries its code behind the path. */
export function toLoggedUrl(address: string): string {
  return oauthProviderOf(categorizeUrl(address)) ? address.replace(/[?#].*$/s, "") : address;
}

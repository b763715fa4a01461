const DEFAULT_PORT = 3344;

/**
 * Where providers send the user back to. Nothing listens there: the redirect is caught before it is followed.
 * `KESTRUNE_OAUTH_REDIRECT_PORT` changes the port, for a client that is registered with another one.
 */
export function oauthRedirectBase(): string {
  return `http://localhost:${process.env.KESTRUNE_OAUTH_REDIRECT_PORT || DEFAULT_PORT}`;
}

export function oauthRedirectUri(provider: string): string {
  return `${oauthRedirectBase()}/oauth2/${provider}`;
}

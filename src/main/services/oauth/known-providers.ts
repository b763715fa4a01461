/**
 * Names the OAuth providers and holds what the user is told about each of them and its scopes. The
 * list of names comes first: the type is derived from it, and the descriptions must cover that
 * type, so a name added without a description does not compile. Names from elsewhere are narrowed
 * by isKnownProvider before anything is looked up.
 */
export const KNOWN_PROVIDERS = ["google", "github", "microsoft"] as const;

export type KnownProvider = (typeof KNOWN_PROVIDERS)[number];

export interface OAuthScopeInfo {
  readonly scope: string;
  readonly description: string;
}

interface ProviderDescription {
  readonly displayName: string;
  readonly description: string;
  readonly scopes: readonly OAuthScopeInfo[];
}

const DESCRIPTIONS: Readonly<Record<KnownProvider, ProviderDescription>> = {
  google: {
    displayName: "Google",
    description: "Connect your Google account to access Drive, Calendar, and more",
    scopes: [
      { scope: "email", description: "Access to your email address" },
      { scope: "profile", description: "Access to your basic profile info" },
      {
        scope: "https://www.googleapis.com/auth/drive.readonly",
        description: "Read-only access to your Google Drive",
      },
      { scope: "https://www.googleapis.com/auth/drive", description: "Full access to your Google Drive" },
    ],
  },
  github: {
    displayName: "GitHub",
    description: "Connect your GitHub account for repository access",
    scopes: [
      { scope: "user", description: "Access to your user profile" },
      { scope: "repo", description: "Access to your repositories" },
    ],
  },
  microsoft: {
    displayName: "Microsoft",
    description: "Connect your Microsoft account for Office 365 integration",
    scopes: [
      { scope: "User.Read", description: "Read your user profile" },
      { scope: "Mail.Read", description: "Read your email" },
    ],
  },
};

export function isKnownProvider(name: string): name is KnownProvider {
  // Inherited names do not count; with the in operator "toString" would pass as a provider.
  return Object.hasOwn(DESCRIPTIONS, name);
}

export function describeProvider(name: string): ProviderDescription | undefined {
  // An unknown name gives undefined and does not throw.
  return isKnownProvider(name) ? DESCRIPTIONS[name] : undefined;
}

/** How notices and window titles name a provider: "Google", and "Github" too. */
export function capitalizeProvider(name: string): string {
  // Nothing but the first letter changes, so this can differ from displayName, which is "GitHub".
  // An empty name stays empty.
  return name.charAt(0).toUpperCase() + name.slice(1);
}

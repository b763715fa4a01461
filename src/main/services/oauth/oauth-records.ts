import { z } from "zod";

/** Times are in milliseconds since the epoch. */
export const OAuthCredentialsSchema = z.object({
  accessToken: z.string(),
  refreshToken: z.string().optional(),
  /** Absent when the provider gave no lifetime. */
  expiresAt: z.number().optional(),
  tokenType: z.string(),
  /** As granted, in the provider's own form. */
  scope: z.string().optional(),
  /** Only after a sign-in, never after a refresh. */
  idToken: z.string().optional(),
});

export const OAuthMetadataSchema = z.object({
  provider: z.string(),
  lastAuthenticated: z.number(),
  /** As asked for. */
  scopes: z.array(z.string()),
  lastRefreshed: z.number().optional(),
});

export const OAuthStateDataSchema = z.object({
  provider: z.string(),
  scopes: z.array(z.string()),
  createdAt: z.number(),
  expiresAt: z.number(),
  codeVerifier: z.string(),
  codeChallenge: z.string(),
  redirectUri: z.string(),
});

export type OAuthCredentials = z.infer<typeof OAuthCredentialsSchema>;
export type OAuthMetadata = z.infer<typeof OAuthMetadataSchema>;
export type OAuthStateData = z.infer<typeof OAuthStateDataSchema>;

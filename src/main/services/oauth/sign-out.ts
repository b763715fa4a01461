import { OAuthEventType } from "../../../../shared/channels/oauth.ts";
import type { OAuthService } from "./oauth-service.ts";

export interface SignOutResult {
  readonly signedOut: readonly string[];
  /** Those of them that could not be told, so that they may still honour the tokens. */
  readonly notRevoked: readonly string[];
}

/** Forgets the tokens of one provider or of all, then asks the providers to end them. */
export async function signOut(service: OAuthService, provider?: string): Promise<SignOutResult> {
  const storage = service.getStorage();
  const signedOut = (await storage.listProviders()).filter((each) => !provider || each === provider);
  const revocations = await Promise.all(signedOut.map((each) => endSignIn(service, each)));
  if (!provider) await storage.clearAll();
  return { signedOut, notRevoked: signedOut.filter((_, index) => !revocations[index]) };
}

/** Tells whether the provider has ended the tokens. */
async function endSignIn(service: OAuthService, provider: string): Promise<boolean> {
  const storage = service.getStorage();
  const credentials = await storage.getCredentials(provider);
  await storage.deleteCredentials(provider);
  if (await storage.hasCredentials(provider)) throw new Error(`Signing out of ${provider} failed`);
  service.publish(OAuthEventType.UNAUTHENTICATED, { provider, timestamp: Date.now() });
  const client = service.getProvider(provider);
  if (!client || !credentials) return false;
  try {
    await client.revokeToken(credentials.refreshToken ?? credentials.accessToken);
    return true;
  } catch {
    // The provider object has logged why.
    return false;
  }
}

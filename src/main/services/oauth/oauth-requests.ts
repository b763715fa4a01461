/*
 * Connects the window's OAuth requests to the service. Handlers return data or throw, and one
 * shared wrapper turns either outcome into a response envelope. A second wrapper around it refuses
 * requests without the `userInitiated` flag. Channels that start or end a sign-in or hand out
 * tokens go through that second wrapper, while the status channels answer anyone and read
 * credentials just when the flag is set. An access token is handed out through a helper that
 * refreshes a lapsed one first.
 */
import { OAuthEventType, OAuthIpcChannel } from "../../../../shared/channels/oauth.ts";
import type {
  ChannelAnswer,
  ChannelName,
  ChannelRequest,
} from "../../interfaces/SubSystem/base/ipc-handler.ts";
import type { GoogleUserInfo } from "./google-oauth-provider.ts";
import type { oauthChannelConfig } from "./oauth-channel-config.ts";
import type { OAuthCredentials } from "./oauth-records.ts";
import type { OAuthService } from "./oauth-service.ts";
import { signOut } from "./sign-out.ts";

type Channels = typeof oauthChannelConfig;
type Answer<Channel extends ChannelName<Channels>> = (
  request: ChannelRequest<Channels, Channel>,
) => Promise<ChannelAnswer<Channels, Channel>>;

/** Answers what the window asks of the service. Only requests that the user has made reach the tokens. */
export function answerOAuthRequests(service: OAuthService): void {
  const storage = service.getStorage();

  // Both callbacks belong to one `then`, so a rejected answer becomes an error response. A handler
  // has to reject rather than throw synchronously, because a synchronous throw would miss the
  // second callback.
  const on = <Channel extends ChannelName<Channels>>(channel: Channel, answer: Answer<Channel>) =>
    service.onIpcEvent(channel, (request) =>
      answer(request).then(
        (data) => service.createDirectResponse(data),
        (error) => service.createErrorResponse(error),
      ),
    );
  const onUserAction = <Channel extends ChannelName<Channels>>(channel: Channel, answer: Answer<Channel>) =>
    on(channel, async (request) => {
      const { userInitiated } = request as { userInitiated?: boolean };
      // A missing flag counts as false. Throwing inside the async wrapper makes the refusal an
      // ordinary error response, and `answer` has not run by then.
      if (!userInitiated) throw new Error("Secure storage access requires a user-initiated action");
      return answer(request);
    });

  // Opens no window: the caller takes the user to `authUrl` and comes back through
  // `HANDLE_CALLBACK` with the same `state`.
  onUserAction(OAuthIpcChannel.START_FLOW, async ({ provider, scopes }) => ({
    provider,
    ...(await service.startFlow(provider, scopes)),
  }));
  onUserAction(OAuthIpcChannel.START_FLOW_WITH_WINDOW, async ({ provider, scopes, options }) => {
    const metadata = await service.startFlowWithWindow(provider, scopes, options);
    return { success: true as const, provider, metadata };
  });
  // A failed callback is a result, not a rejection, so the envelope says `success: true` while its
  // data says `success: false`.
  onUserAction(OAuthIpcChannel.HANDLE_CALLBACK, ({ provider, code, state }) =>
    service.handleCallback(provider, code, state),
  );
  onUserAction(OAuthIpcChannel.REVOKE_ACCESS, ({ provider }) => signOut(service, provider));
  onUserAction(OAuthIpcChannel.REFRESH_TOKEN, async ({ provider }) => {
    const { expiresAt } = await service.refreshTokenForProvider(provider);
    return { provider, expiresAt };
  });
  onUserAction(OAuthIpcChannel.GET_ACCESS_TOKEN, async ({ provider }) => {
    const { accessToken, expiresAt } = await getUsableCredentials(service, provider);
    return { accessToken, expiresAt };
  });

  // Without the flag `isTokenValid` is left out rather than false, since finding it out means
  // reading the credentials.
  on(OAuthIpcChannel.GET_AUTH_STATUS, async ({ provider, userInitiated }) => ({
    provider,
    isAuthenticated: await storage.hasCredentials(provider),
    isSigningIn: service.isSigningIn(provider),
    expiresAt: await storage.getCredentialsExpiry(provider),
    ...(userInitiated && { isTokenValid: await isTokenValid(service, provider) }),
  }));
  on(OAuthIpcChannel.IS_AUTHENTICATED, async ({ provider }) => ({
    isAuthenticated: await storage.hasCredentials(provider),
  }));
  on(OAuthIpcChannel.LIST_PROVIDERS, async () => {
    const signedIn = await storage.listProviders();
    const providers = service
      .listRegisteredProviders()
      .map((provider) => ({
        provider,
        isConfigured: !!service.getProvider(provider)?.getConfig().clientId,
        isAuthenticated: signedIn.includes(provider),
      }));
    return { providers };
  });
  on(OAuthIpcChannel.GET_PROVIDER_INFO, async ({ provider, userInitiated }) => ({
    provider,
    displayName: service.getProviderDisplayName(provider),
    description: service.getProviderDescription(provider),
    scopes: service.getProviderScopes(provider),
    ...(userInitiated && { account: await findAccount(service, provider) }),
  }));
}

/** Refreshes a lapsed token first. */
async function getUsableCredentials(service: OAuthService, provider: string): Promise<OAuthCredentials> {
  const credentials = await service.getStorage().getCredentials(provider);
  if (!credentials) throw new Error(`Not authenticated with ${provider}`);
  // A token without an expiry counts as usable. There is no margin: one that has a second left is
  // returned as it is, while an `expiresAt` of 1000 leads to a refresh.
  if (!credentials.expiresAt || credentials.expiresAt > Date.now()) return credentials;
  try {
    return await service.refreshTokenForProvider(provider);
  } catch (error) {
    // Tells listeners that the token has lapsed, then passes on the original error so that the
    // caller learns the cause.
    service.publish(OAuthEventType.TOKEN_EXPIRED, { provider, timestamp: Date.now() });
    throw error;
  }
}

async function isTokenValid(service: OAuthService, provider: string): Promise<boolean> {
  const credentials = await service.getStorage().getCredentials(provider);
  const client = service.getProvider(provider);
  return !!client && !!credentials && client.validateToken(credentials.accessToken);
}

async function findAccount(service: OAuthService, provider: string): Promise<GoogleUserInfo | undefined> {
  // Being signed out gives no account instead of the error that `getUsableCredentials` would
  // throw, which would fail the whole provider answer.
  if (!(await service.getStorage().hasCredentials(provider))) return undefined;
  const { accessToken } = await getUsableCredentials(service, provider);
  return service.getProvider(provider)?.getUserInfo(accessToken);
}

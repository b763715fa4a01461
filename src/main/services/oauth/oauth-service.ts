/*
 * Carries sign-ins with outside providers from the first address to stored tokens, and renews
 * those tokens before they lapse. Starting a flow saves a state and a code verifier; the redirect
 * brings the state back with a code, which is exchanged, stored and announced, and an open window
 * is told the outcome. Maps keyed by state or provider track flows, windows and running work, so
 * repeated redirects and simultaneous refreshes share one promise. `initialize` has to succeed
 * before requests are answered, and `shutdown` stops the timer and closes the windows.
 */
import { randomUUID } from "node:crypto";
import { OAuthEventType } from "../../../../shared/channels/oauth.ts";
import { createBusEvent } from "../../core/event-bus/bus-event.ts";
import type { CentralEventBus } from "../../core/event-bus/central-event-bus.ts";
import { ToastPublisher } from "../../core/event-bus/toast-publisher.ts";
import { SubSystemBaseClass } from "../../interfaces/SubSystem/base/subsystem-base-class.ts";
import { messageOf } from "../../libs/message-of.ts";
import type { SecretStore } from "../secrets/secret-store.ts";
import { GoogleOAuthProvider } from "./google-oauth-provider.ts";
import { type GoogleOAuthSettings, readGoogleOAuthSettings } from "./google-oauth-settings.ts";
import {
  capitalizeProvider,
  describeProvider,
  isKnownProvider,
  type KnownProvider,
  type OAuthScopeInfo,
} from "./known-providers.ts";
import { type OAuthCallbackResult, oauthChannelConfig } from "./oauth-channel-config.ts";
import type { OAuthCredentials, OAuthMetadata } from "./oauth-records.ts";
import { answerOAuthRequests } from "./oauth-requests.ts";
import { OAuthStorage } from "./oauth-storage.ts";
import type { OAuthWindow, OAuthWindowOptions } from "./oauth-window.ts";
import { getRunningOAuthService, setRunningOAuthService } from "./running-oauth-service.ts";

export interface OAuthServiceOptions {
  /**
   * On unless set to false.
   */
  readonly enableAutoRefresh?: boolean;
  /** Milliseconds. */
  readonly refreshCheckInterval?: number;
  readonly google?: GoogleOAuthSettings;
}

export interface OAuthFlowOptions extends Pick<OAuthWindowOptions, "timeout" | "windowOptions"> {
  /** Signs in anew although the user is signed in. */
  readonly forceNewAuth?: boolean;
}

/** A sign-in that no callback has ended yet. */
interface ActiveFlow {
  readonly provider: string;
  readonly scopes: readonly string[];
  readonly state: string;
  readonly codeVerifier: string;
  readonly startedAt: number;
  /**
   * Two minutes after the start, while the state is saved for ten. The flow may thus stop counting
   * as a sign-in under way before its saved state expires.
   */
  readonly expiresAt: number;
}

const SERVICE_NAME = "oauth-service";
const SERVICE_VERSION = "1.0.0";

/** Milliseconds. */
const OAuthTimeouts = { stateExpiry: 600_000, pkceExpiry: 600_000, windowTimeout: 120_000 } as const;

const DEFAULT_REFRESH_CHECK_INTERVAL_MS = 300_000;
/**
 * As long as the default check interval, so a token gets a check before it lapses. With 301
 * seconds left it is passed over, and the next check finds it with one second left. A longer
 * interval needs a longer margin.
 */
const REFRESH_BEFORE_EXPIRY_MS = 300_000;
/**
 * Used just for the expiry announced after a refresh when the provider gave none. The stored
 * credentials stay without one.
 */
const ASSUMED_LIFETIME_MS = 3_600_000;

/** Signs the user in at outside providers and keeps their tokens fresh. */
export class OAuthService extends SubSystemBaseClass<typeof oauthChannelConfig> {
  readonly #options: OAuthServiceOptions;
  readonly #storage: OAuthStorage;
  readonly #providers: ReadonlyMap<KnownProvider, GoogleOAuthProvider>;
  readonly #toasts: ToastPublisher;
  readonly #activeFlows = new Map<string, ActiveFlow>();
  /**
   * Keyed by state, which lets a callback find the window that waits for it.
   */
  readonly #activeWindows = new Map<string, OAuthWindow>();
  /**
   * Keyed by state, as a code belongs to one flow.
   */
  readonly #runningCallbacks = new Map<string, Promise<OAuthCallbackResult>>();
  /**
   * Keyed by provider, since each provider has one set of stored credentials.
   */
  readonly #runningRefreshes = new Map<string, Promise<OAuthCredentials>>();
  #refreshCheckTimer: NodeJS.Timeout | undefined;

  constructor(eventBus: CentralEventBus, secretStore: SecretStore, options: OAuthServiceOptions = {}) {
    super(eventBus, { subsystemName: SERVICE_NAME, channelConfig: oauthChannelConfig });
    const google = options.google ?? readGoogleOAuthSettings();
    this.#options = options;
    this.#storage = new OAuthStorage(secretStore);
    this.#toasts = new ToastPublisher(eventBus, SERVICE_NAME);
    this.#providers = new Map([["google", new GoogleOAuthProvider(google, this.#storage)]]);
    // Comes last, so that `getInstance` doesn't hand out a service that is still being built.
    setRunningOAuthService(this);
  }

  /** The service from its construction until its shutdown. */
  static getInstance(): OAuthService | undefined {
    return getRunningOAuthService();
  }

  override async initialize(): Promise<void> {
    try {
      // Comes first because `publish` works only once the subsystem is up.
      await super.initialize();
      answerOAuthRequests(this);
      if (this.#options.enableAutoRefresh ?? true) this.startRefreshChecker();
      this.publish(OAuthEventType.SERVICE_INITIALIZED, {
        version: SERVICE_VERSION,
        providers: [...this.#providers.keys()],
        timestamp: Date.now(),
      });
    } catch (error) {
      this.#announceFailedStart(error);
      // Passed on after the announcement, so the caller still learns that the start failed.
      throw error;
    }
  }

  override async shutdown(): Promise<void> {
    try {
      clearInterval(this.#refreshCheckTimer);
      for (const window of this.#activeWindows.values()) window.close();
      this.#activeFlows.clear();
      this.#activeWindows.clear();
      // A newer service may have taken the place by now, and its registration must survive the
      // shutdown of this one.
      if (getRunningOAuthService() === this) setRunningOAuthService(undefined);
      await super.shutdown();
    } catch (error) {
      // Logged and not passed on, so a failing shutdown doesn't reject for its caller.
      console.error("Error during OAuth service shutdown:", error);
    }
  }

  getStorage(): OAuthStorage {
    return this.#storage;
  }

  getProvider(name: string): GoogleOAuthProvider | undefined {
    // A provider can be known by name and still have no client here. The result is undefined then
    // too, as it is for `github`.
    return isKnownProvider(name) ? this.#providers.get(name) : undefined;
  }

  getProviderDisplayName(name: string): string | undefined {
    return describeProvider(name)?.displayName;
  }

  getProviderDescription(name: string): string | undefined {
    return describeProvider(name)?.description;
  }

  getProviderScopes(name: string): readonly OAuthScopeInfo[] {
    return describeProvider(name)?.scopes ?? [];
  }

  listRegisteredProviders(): KnownProvider[] {
    return [...this.#providers.keys()];
  }

  isSigningIn(provider: string): boolean {
    const now = Date.now();
    // Being in the map is not enough, since a flow that no callback has ended stays there after
    // its time. One started at 0 counts until 120,000 ms have passed.
    return [...this.#activeFlows.values()].some((flow) => flow.provider === provider && flow.expiresAt > now);
  }

  /** Opens the sign-in window unless the user is signed in; rejects when the user doesn't sign in. */
  async startFlowWithWindow(
    provider: string,
    scopes: readonly string[],
    { forceNewAuth, timeout, windowOptions }: OAuthFlowOptions = {},
  ): Promise<OAuthMetadata> {
    // Credentials alone don't suffice: if their metadata is missing, there is nothing to return
    // and a new sign-in begins.
    if (!forceNewAuth && (await this.#storage.hasCredentials(provider))) {
      const metadata = await this.#storage.getMetadata(provider);
      if (metadata) {
        this.#toasts.info(`Already authenticated with ${capitalizeProvider(provider)}`);
        return metadata;
      }
    }
    const { state, authUrl } = await this.startFlow(provider, scopes);
    // Settles after the callback has been dealt with, or rejects when the window ends in another
    // way. It yields no value, so the metadata that the callback stored is read back afterwards.
    await this.#showWindow({ authUrl, provider, state, timeout, windowOptions });
    const metadata = await this.#storage.getMetadata(provider);
    if (!metadata) throw new Error("OAuth completed but metadata not found");
    return metadata;
  }

  /** Gives the address at which the user signs in; the redirect from there goes to `handleCallback`. */
  async startFlow(provider: string, scopes: readonly string[]): Promise<{ state: string; authUrl: string }> {
    // Throws for a provider that isn't configured before any state is saved.
    const client = this.#requireProvider(provider);
    const state = client.generateState();
    const codeVerifier = client.generateCodeVerifier();
    const now = Date.now();
    const stateData = {
      provider,
      scopes: [...scopes],
      createdAt: now,
      expiresAt: now + OAuthTimeouts.stateExpiry,
      codeVerifier,
      codeChallenge: client.generateCodeChallenge(codeVerifier),
      redirectUri: client.getConfig().redirectUri,
    };
    // State and verifier are saved before the address is given out, because the callback looks up
    // both and fails without them.
    await this.#storage.saveState(state, stateData, OAuthTimeouts.stateExpiry);
    await this.#storage.saveCodeVerifier(state, codeVerifier, OAuthTimeouts.pkceExpiry);
    this.#activeFlows.set(state, {
      provider,
      scopes,
      state,
      codeVerifier,
      startedAt: now,
      expiresAt: now + OAuthTimeouts.windowTimeout,
    });
    const authUrl = await client.getAuthUrl(scopes, state, codeVerifier);
    this.publish(OAuthEventType.FLOW_STARTED, { provider, scopes, timestamp: Date.now() });
    return { state, authUrl };
  }

  /** Ends a sign-in with what the provider's redirect brought. Failures are results. */
  handleCallback(provider: string, code: string, state: string): Promise<OAuthCallbackResult> {
    // A redirect may be delivered twice, but its code works once.
    return joinRunning(this.#runningCallbacks, state, () => this.#completeFlow(provider, code, state));
  }

  startRefreshChecker(): void {
    // Stops an earlier timer, so a second call restarts the checks instead of doubling them. The
    // first check comes one full interval later.
    clearInterval(this.#refreshCheckTimer);
    this.#refreshCheckTimer = setInterval(
      () => void this.#refreshDueTokens(),
      this.#options.refreshCheckInterval ?? DEFAULT_REFRESH_CHECK_INTERVAL_MS,
    );
  }

  /**
   * Failures are logged and published instead of rejecting, so one provider's trouble doesn't keep
   * `#refreshDueTokens` from reaching the next.
   */
  async checkAndRefreshToken(provider: string): Promise<void> {
    try {
      // Asked first: reading the credentials may make the system ask the user to unlock the keyring.
      const expiresAt = await this.#storage.getCredentialsExpiry(provider);
      // With 240,000 ms left the check goes on; with exactly 300,000 it stops. An unknown expiry
      // stops it too, as there is no time to refresh ahead of.
      if (expiresAt === undefined || expiresAt - Date.now() >= REFRESH_BEFORE_EXPIRY_MS) return;
      // Whoever needs the token refreshes it as well.
      if (await this.#storage.isLocked()) return;
      const credentials = await this.#storage.getCredentials(provider);
      // Without a refresh token nothing can be done ahead of time, so this passes silently and no
      // failure is published.
      if (credentials?.refreshToken) await this.refreshTokenForProvider(provider);
    } catch (error) {
      console.error(`Error checking/refreshing token for ${provider}:`, error);
      this.publish(OAuthEventType.TOKEN_REFRESH_FAILED, {
        provider,
        error: { code: "refresh_failed", message: messageOf(error), provider },
        timestamp: Date.now(),
      });
    }
  }

  refreshTokenForProvider(provider: string): Promise<OAuthCredentials> {
    // A provider may accept a refresh token only once.
    return joinRunning(this.#runningRefreshes, provider, () => this.#refreshToken(provider));
  }

  createDirectResponse<Data>(data: Data) {
    return { ...this.#createEnvelope(), success: true as const, data };
  }

  /**
   * Has the same envelope as a direct response, with null data and one code for all errors, so the
   * message is what tells them apart.
   */
  createErrorResponse(error: unknown) {
    const details = { message: messageOf(error), code: "OAUTH_ERROR" };
    return { ...this.#createEnvelope(), success: false as const, data: null, error: details };
  }

  #createEnvelope() {
    const timestamp = Date.now();
    return {
      type: "direct",
      executionId: randomUUID(),
      timestamp,
      metadata: {
        executionTime: 0,
        timestamp,
        source: SERVICE_NAME,
        channelName: "",
        responseMode: "direct",
      },
      source: SERVICE_NAME,
    };
  }

  #requireProvider(name: string): GoogleOAuthProvider {
    const provider = this.getProvider(name);
    // A provider can be registered without a client ID. It is then listed but can't be used, and
    // the error is the same as for one that isn't registered.
    if (!provider?.getConfig().clientId) throw new Error(`Provider ${name} not configured`);
    return provider;
  }

  async #showWindow(options: OAuthWindowOptions): Promise<void> {
    // Loaded when the first window is needed. The import at the top brings in types alone and
    // loads nothing at run time.
    const { OAuthWindow } = await import("./oauth-window.ts");
    const window = new OAuthWindow(options);
    // Registered before opening, because the callback arrives while `open` is still pending and
    // has to find the window then.
    this.#activeWindows.set(options.state, window);
    try {
      await window.open();
    } finally {
      // Runs as well when the user closes the window or the time runs out, cases in which no
      // callback removes the entry.
      this.#activeWindows.delete(options.state);
    }
  }

  async #completeFlow(provider: string, code: string, state: string): Promise<OAuthCallbackResult> {
    try {
      const metadata = await this.#redeemCode(provider, code, state);
      // Done before the events go out, so a listener that asks for the status no longer finds this
      // sign-in under way.
      await this.#forgetFlow(state);
      this.publish(OAuthEventType.FLOW_COMPLETED, { provider, metadata, timestamp: Date.now() });
      this.publish(OAuthEventType.AUTHENTICATED, { provider, metadata, timestamp: Date.now() });
      this.#toasts.success(`Successfully authenticated with ${capitalizeProvider(provider)}`);
      // Comes after the metadata is stored, since `startFlowWithWindow` reads it as soon as the
      // window has settled. A flow begun with `startFlow` alone has no window, and the call is
      // skipped.
      this.#activeWindows.get(state)?.notifySuccess();
      return { success: true, provider, metadata };
    } catch (error) {
      console.error("🔴 [OAuthService] handleCallback error:", error);
      const message = messageOf(error);
      // A failure uses up the state as well: another try with the same redirect is refused, and
      // the user has to start a new sign-in.
      await this.#forgetFlow(state);
      this.publish(OAuthEventType.FLOW_FAILED, {
        provider,
        error: { code: "callback_failed", message, provider },
        timestamp: Date.now(),
      });
      this.#toasts.error(`${capitalizeProvider(provider)} authentication failed: ${message}`);
      this.#activeWindows.get(state)?.notifyFailure(message);
      this.#activeWindows.delete(state);
      return { success: false, provider, error: message };
    }
  }

  /**
   * Checks what is stored before it contacts the provider, so an unknown state or a wrong provider
   * costs no exchange. The state must have been saved by `startFlow` for this same provider.
   */
  async #redeemCode(provider: string, code: string, state: string): Promise<OAuthMetadata> {
    const stateData = await this.#storage.getState(state);
    if (!stateData) throw new Error("Invalid or expired state token");
    if (stateData.provider !== provider) throw new Error("Provider mismatch");
    const codeVerifier = await this.#storage.getCodeVerifier(state);
    if (!codeVerifier) throw new Error("Code verifier not found");
    const credentials = await this.#requireProvider(provider).exchangeCodeForTokens(code, codeVerifier);
    await this.#storage.saveCredentials(provider, credentials);
    // Keeps the scopes that were asked for when the flow started; what the provider granted is
    // part of the credentials.
    const metadata = { provider, lastAuthenticated: Date.now(), scopes: stateData.scopes };
    await this.#storage.saveMetadata(provider, metadata);
    return metadata;
  }

  async #forgetFlow(state: string): Promise<void> {
    await this.#storage.deleteState(state);
    await this.#storage.deleteCodeVerifier(state);
    this.#activeFlows.delete(state);
  }

  async #refreshDueTokens(): Promise<void> {
    try {
      // Takes the providers one after another. `checkAndRefreshToken` deals with its own failures,
      // so the catch below is chiefly for the listing; the timer ignores this promise and would
      // leave a rejection unhandled.
      for (const provider of await this.#storage.listProviders()) await this.checkAndRefreshToken(provider);
    } catch (error) {
      console.error("Error in refresh checker:", error);
    }
  }

  async #refreshToken(provider: string): Promise<OAuthCredentials> {
    const client = this.#requireProvider(provider);
    // Covers two cases with one error: no stored credentials, and credentials that came without a
    // refresh token.
    const refreshToken = (await this.#storage.getCredentials(provider))?.refreshToken;
    if (!refreshToken) throw new Error("No refresh token available");
    const credentials = await client.refreshAccessToken(refreshToken);
    // Meanwhile the user may have signed out, or in with another account.
    const current = await this.#storage.getCredentials(provider);
    // After a sign-out the current value is undefined, after another sign-in it is a different
    // token. Either way the new credentials are dropped, as saving them would bring back the old
    // sign-in.
    if (current?.refreshToken !== refreshToken) throw new Error("The sign-in ended during the refresh");
    await this.#storage.saveCredentials(provider, credentials);
    const metadata = await this.#storage.getMetadata(provider);
    // Adds the refresh time and leaves the time and scopes of the sign-in as they were.
    if (metadata) await this.#storage.saveMetadata(provider, { ...metadata, lastRefreshed: Date.now() });
    this.publish(OAuthEventType.TOKEN_REFRESHED, {
      provider,
      expiresAt: credentials.expiresAt ?? Date.now() + ASSUMED_LIFETIME_MS,
      timestamp: Date.now(),
    });
    return credentials;
  }

  // Not with `publish`: it refuses to speak for a subsystem that has not come up.
  #announceFailedStart(error: unknown): void {
    this.eventBus.publish(
      createBusEvent({
        type: OAuthEventType.SERVICE_ERROR,
        category: "SYSTEM",
        severity: "info",
        data: { error, context: { action: "initialize" }, timestamp: Date.now() },
        metadata: { source: SERVICE_NAME, priority: "medium" },
      }),
    );
  }
}

/** Starts the work unless the same is under way; then its result serves this caller too. */
function joinRunning<Result>(
  running: Map<string, Promise<Result>>,
  key: string,
  work: () => Promise<Result>,
): Promise<Result> {
  const current = running.get(key);
  // Later callers share a failure just as they share a result.
  if (current) return current;
  // The entry is removed when the work settles, whether it succeeds or fails, so the next call
  // starts afresh. The map holds the promise that `finally` returns, which means the entry is gone
  // before callers go on. Nothing is awaited between the lookup and the `set` below, so no other
  // caller can slip in and start the same work twice.
  const started = work().finally(() => running.delete(key));
  running.set(key, started);
  return started;
}

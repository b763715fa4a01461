/*
 * Runs the OAuth service against a local test provider, with sign-in windows in a real browser and
 * requests sent through a fake hub as the window would send them. The browser shell and the server
 * start once and serve all tests, while the hub, storage, event bus and service are built anew for
 * each one. Tests judge the outcome by the answers, the recorded bus events and the stored
 * secrets. A sign-in's answer stays pending until its window is done, so tests keep the promise,
 * act on the window and await the promise last.
 */
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, it, vi } from "vitest";
import { OAuthEventType, OAuthIpcChannel } from "../../../../shared/channels/oauth.ts";
import { ToastEventType, type ToastNotice } from "../../../../shared/channels/toast.ts";
import type { Shell } from "../../../shell/api/shell.ts";
import type { ShellWindow } from "../../../shell/api/window.ts";
import { ServiceTokens } from "../../core/container/service-tokens.ts";
import type { BusEvent } from "../../core/event-bus/bus-event.ts";
import { CentralEventBus } from "../../core/event-bus/central-event-bus.ts";
import { providePlatformShell } from "../../core/platform/platform-shell.ts";
import { tempInfrastructure } from "../../database/testing/temp-infrastructure.ts";
import { FakeRequestHub } from "../../interfaces/SubSystem/testing/fake-request-hub.ts";
import type { SecretStore } from "../secrets/secret-store.ts";
import { bindSecretServices } from "../secrets/testing/bind-secret-services.ts";
import { FakeSecureStorage } from "../secrets/testing/fake-secure-storage.ts";
import { OAuthService } from "./oauth-service.ts";
import { type BrowserShell, openBrowserShell } from "./testing/browser-shell.ts";
import { OAuthTestServer } from "./testing/oauth-test-server.ts";

const START_TIMEOUT_MS = 40_000;
// Longer than the ten seconds that a single wait may take, so a stuck wait can report its own
// failure before the test times out.
vi.setConfig({ testTimeout: 20_000 });

const GOOGLE = { provider: "google", userInitiated: true };
const SCOPES = ["openid"];
/**
 * Equals what `oauthRedirectUri("google")` gives with the default port 3344.
 */
const REDIRECT = "http://localhost:3344/oauth2/google";

let shell: BrowserShell;
let server: OAuthTestServer;
let requests: FakeRequestHub;
let secureStorage: FakeSecureStorage;
let secrets: SecretStore;
let service: OAuthService;
let events: BusEvent[];

beforeAll(async () => {
  // Has to happen before the browser starts, because a started process inherits the environment.
  // Without these two variables it finds no desktop to show its windows on.
  vi.stubEnv("DISPLAY", undefined);
  vi.stubEnv("WAYLAND_DISPLAY", undefined);
  // The OAuth server warns of its own test settings.
  vi.spyOn(console, "warn").mockImplementation(() => {});
  [shell, server] = await Promise.all([openBrowserShell(), OAuthTestServer.start()]);
}, START_TIMEOUT_MS);

beforeEach(async () => {
  // The service logs failed callbacks and refreshes, which several tests bring about on purpose.
  vi.spyOn(console, "error").mockImplementation(() => {});
  // The server outlives a test, so a lifetime that one test has shortened must be put back for the
  // next.
  server.accessTokenLifetime = 3600;
  requests = new FakeRequestHub();
  secureStorage = new FakeSecureStorage();
  secrets = bindSecretServices(tempInfrastructure(), secureStorage).resolve(ServiceTokens.SecretStore);
  providePlatformShell({ windows: shell.windows, requests, secureStorage } as unknown as Shell);
  const bus = new CentralEventBus();
  events = [];
  // Subscribed before the service exists, so that `SERVICE_INITIALIZED` is recorded too.
  bus.subscribe((event) => events.push(event));
  // Passing the settings keeps the service from reading its own, and points it at the test server.
  service = new OAuthService(bus, secrets, { google: server.settings });
  await service.initialize();
});

afterEach(async () => {
  server.onTokens = undefined;
  // Closes a window that a failed test has left open; otherwise `nextWindow` could pick it up in
  // the next test.
  await service.shutdown();
});

afterAll(async () => {
  // If `beforeAll` failed, neither variable is set, and the optional calls keep that first error
  // from being joined by another.
  server?.close();
  await shell?.close();
  providePlatformShell(undefined);
  vi.unstubAllEnvs();
});

/** Gives what the window gets as the answer's data, or the failure's message. */
async function ask(channel: string, request: Record<string, unknown> = GOOGLE): Promise<unknown> {
  const answer = (await requests.invoke(channel, request)) as { data: unknown; error?: { message: string } };
  // An error response carries null as its data, so the message takes precedence and a test can
  // compare a failure with a plain string.
  return answer.error?.message ?? answer.data;
}

const startSignIn = (options: Record<string, unknown> = {}) =>
  ask(OAuthIpcChannel.START_FLOW_WITH_WINDOW, { ...GOOGLE, scopes: SCOPES, options });

/**
 * `waitFor` tries again as long as its callback throws, hence the `expect.fail` while there is no
 * window. Taking the first one relies on a single window being open at a time.
 */
const nextWindow = () => vi.waitFor(() => shell.windows.all()[0] ?? expect.fail("No window"), 10_000);

/** Does what a user does on the provider's pages until the window closes. */
async function agree(window: ShellWindow): Promise<void> {
  // Handles whichever form the current page shows, filling in the login fields if it has them. The
  // mark is kept on the page's own `window`, so repeated runs submit a form once, and the next
  // page, which starts without the mark, gets its own submission.
  const submitForm = `{
    const form = document.forms[0];
    if (form?.login) form.login.value = form.password.value = "ada";
    if (!window.isSubmitted) form?.submit();
    window.isSubmitted = Boolean(form);
  }`;
  await vi.waitFor(async () => {
    // A run may fail while the page is navigating or the window is closing. Such errors are
    // dropped because the loop ends on the window's destruction, not on the script's success.
    await window.page.run(submitForm).catch(() => {});
    expect(window.isDestroyed()).toBe(true);
  }, 10_000);
}

async function signIn(): Promise<void> {
  // Not awaited here: the answer comes after the window closes, which `agree` brings about.
  // `forceNewAuth` makes a window open even if the user is signed in.
  const outcome = startSignIn({ forceNewAuth: true });
  await agree(await nextWindow());
  expect(await outcome).toMatchObject({ success: true });
}

const eventTypes = () => events.map(({ type }) => type).filter((type) => type.startsWith("oauth:"));

const notices = () =>
  events.filter(({ type }) => type === ToastEventType.SHOWN).map(({ data }) => (data as ToastNotice).message);

describe("OAuthService", () => {
  it("signs the user in at the provider's own pages and remembers it", async () => {
    const outcome = startSignIn();
    const window = await nextWindow();
    // Sent without the user flag while the window is still open, which shows that the status needs
    // no user action.
    expect(await ask(OAuthIpcChannel.GET_AUTH_STATUS, { provider: "google" })).toMatchObject({
      isAuthenticated: false,
      isSigningIn: true,
    });
    await agree(window);
    const metadata = { provider: "google", lastAuthenticated: expect.any(Number), scopes: SCOPES };
    expect(await outcome).toEqual({ success: true, provider: "google", metadata });

    // The state and the code verifier of the finished flow leave no scope behind.
    expect(secrets.listSecretScopes()).toEqual(["oauth:google:credentials", "oauth:google:metadata"]);
    expect(await ask(OAuthIpcChannel.GET_AUTH_STATUS)).toMatchObject({
      isAuthenticated: true,
      isSigningIn: false,
      isTokenValid: true,
    });
    expect(await ask(OAuthIpcChannel.GET_PROVIDER_INFO)).toMatchObject({
      account: { id: "ada", email: "ada@example.org" },
    });
    expect(eventTypes()).toEqual([
      OAuthEventType.SERVICE_INITIALIZED,
      OAuthEventType.FLOW_STARTED,
      OAuthEventType.FLOW_COMPLETED,
      OAuthEventType.AUTHENTICATED,
    ]);

    // Now that credentials and metadata are stored, the same request opens no window and returns
    // the stored metadata unchanged.
    expect(await startSignIn()).toEqual({ success: true, provider: "google", metadata });
    expect(notices()).toEqual([
      "Successfully authenticated with Google",
      "Already authenticated with Google",
    ]);
  });

  it("accepts a redirect that is delivered twice as one, and later not at all", async () => {
    const outcome = startSignIn();
    const window = await nextWindow();
    let callback: Record<string, unknown> = {};
    let second: Promise<unknown> | undefined;
    // Sends the callback a second time while the window's own delivery is under way. Listening
    // starts before `agree`, since the redirect follows from the submitted forms.
    window.page.on("will-redirect", ({ url }) => {
      if (!url.startsWith(REDIRECT)) return;
      callback = { ...GOOGLE, ...Object.fromEntries(new URL(url).searchParams) };
      second = ask(OAuthIpcChannel.HANDLE_CALLBACK, callback);
    });
    await agree(window);
    // Both deliveries carry the same state, so they share one exchange and get equal results.
    expect(await second).toEqual(await outcome);

    const refusal = { success: false, provider: "google", error: "Invalid or expired state token" };
    // By now the shared work has ended and its state is deleted, so the repeat is refused. The
    // check after it shows that the refusal leaves the stored tokens valid.
    expect(await ask(OAuthIpcChannel.HANDLE_CALLBACK, callback)).toEqual(refusal);
    expect(await ask(OAuthIpcChannel.GET_AUTH_STATUS)).toMatchObject({ isTokenValid: true });
  });

  it("ends a sign-in whose code is refused, or that belongs to another provider", async () => {
    const start = () => ask(OAuthIpcChannel.START_FLOW, { ...GOOGLE, scopes: SCOPES });
    const { state } = (await start()) as { state: string };
    // The state is genuine and the code is not, so the request gets as far as the server, whose
    // 400 ends up in the message.
    const callback = { ...GOOGLE, state, code: "invented" };
    const error = "Google token exchange failed: 400 Bad Request - grant request is invalid";
    expect(await ask(OAuthIpcChannel.HANDLE_CALLBACK, callback)).toMatchObject({ success: false, error });
    expect(notices()).toEqual([`Google authentication failed: ${error}`]);
    expect(eventTypes().at(-1)).toBe(OAuthEventType.FLOW_FAILED);

    // Needs a flow of its own, because the failure above has deleted the first state.
    const other = { ...callback, state: ((await start()) as { state: string }).state };
    const fromGitHub = { ...other, provider: "github" };
    expect(await ask(OAuthIpcChannel.HANDLE_CALLBACK, fromGitHub)).toMatchObject({
      error: "Provider mismatch",
    });
    // The mismatch has ended the flow as well, so the right provider can't redeem that state any
    // more.
    expect(await ask(OAuthIpcChannel.HANDLE_CALLBACK, other)).toMatchObject({
      error: "Invalid or expired state token",
    });
    expect(secrets.listSecretScopes()).toEqual([]);
  });

  // The last column is the script to run in the page. `undefined` closes the window instead, and
  // an empty script leaves the page alone with the timeout cut to one second.
  it.each([
    ["refuses", "Authorization code not found in callback URL", `document.querySelector("a").click()`],
    ["closes the window", "OAuth window closed by user", undefined],
    ["does nothing", "OAuth process timed out", ""],
  ])("says so when the user %s", async (_what, reason, script) => {
    const outcome = startSignIn(script === "" ? { timeout: 1000 } : {});
    const window = await nextWindow();
    if (script === undefined) window.close();
    else if (script) await vi.waitFor(() => window.page.run(script), 10_000);
    expect(await outcome).toBe(reason);
    expect(window.isDestroyed()).toBe(true);
  });

  it("closes the window when the provider's answer can't be used", async () => {
    const outcome = startSignIn();
    const window = await nextWindow();
    // Removes the saved state in mid-flow, so the provider's genuine redirect meets a service that
    // no longer knows it.
    await service.getStorage().clearAll();
    await agree(window);
    expect(await outcome).toBe("Invalid or expired state token");
  });

  it("refreshes a token shortly before it expires, once for all who ask", async () => {
    // 240 seconds is less than the 300 that the service keeps in reserve, so the new token is due
    // for a refresh at once.
    server.accessTokenLifetime = 240;
    await signIn();
    const before = await service.getStorage().getCredentials("google");
    await Promise.all([service.checkAndRefreshToken("google"), ask(OAuthIpcChannel.REFRESH_TOKEN)]);
    const after = await service.getStorage().getCredentials("google");
    expect(after?.accessToken).not.toBe(before?.accessToken);
    expect(eventTypes().slice(-1)).toEqual([OAuthEventType.TOKEN_REFRESHED]);
    expect(await service.getStorage().getMetadata("google")).toHaveProperty("lastRefreshed");
    expect(await ask(OAuthIpcChannel.GET_AUTH_STATUS)).toMatchObject({ isTokenValid: true });
  });

  it("reads no secret to find that a token is still fresh", async () => {
    await signIn();
    secrets.cleanup();
    // Counted after the sign-in, which reaches the storage itself. With 3600 seconds left the
    // check returns after looking at the expiry, so the count must stay the same.
    const { reached } = secureStorage;
    await service.checkAndRefreshToken("google");
    expect(await ask(OAuthIpcChannel.IS_AUTHENTICATED, { provider: "google" })).toEqual({
      isAuthenticated: true,
    });
    expect(secureStorage.reached).toBe(reached);
  });

  it("keeps the user signed out when that happens during a refresh", async () => {
    await signIn();
    let signOut: unknown;
    // Set after the sign-in so that it acts on the refresh alone. The user signs out while the
    // server handles the refresh, between the service's two reads of the credentials.
    server.onTokens = async () => {
      signOut = await ask(OAuthIpcChannel.REVOKE_ACCESS);
    };
    expect(await ask(OAuthIpcChannel.REFRESH_TOKEN)).toBe("The sign-in ended during the refresh");
    expect(signOut).toEqual({ signedOut: ["google"], notRevoked: [] });
    expect(eventTypes().at(-1)).toBe(OAuthEventType.UNAUTHENTICATED);
    expect(await ask(OAuthIpcChannel.GET_ACCESS_TOKEN)).toBe("Not authenticated with google");
  });

  it("reports a lapsed token that can't be refreshed", async () => {
    server.accessTokenLifetime = 1;
    await signIn();
    const { accessToken } = (await service.getStorage().getCredentials("google"))!;
    // Replaces the credentials with a token that lapsed one second after the epoch and has no
    // refresh token, so the refresh fails before it asks the server.
    await service
      .getStorage()
      .saveCredentials("google", { accessToken, tokenType: "Bearer", expiresAt: 1000 });
    expect(await ask(OAuthIpcChannel.GET_ACCESS_TOKEN)).toBe("No refresh token available");
    expect(eventTypes().at(-1)).toBe(OAuthEventType.TOKEN_EXPIRED);
  });

  it("reaches secrets only for the user, and only configured providers", async () => {
    const refusal = "Secure storage access requires a user-initiated action";
    expect(await ask(OAuthIpcChannel.GET_ACCESS_TOKEN, { provider: "google" })).toBe(refusal);
    expect(await ask(OAuthIpcChannel.REVOKE_ACCESS, {})).toBe(refusal);
    const github = { provider: "github", userInitiated: true, scopes: ["user"] };
    expect(await ask(OAuthIpcChannel.START_FLOW, github)).toBe("Provider github not configured");
    // Both refusals and the missing provider are found out before anything is read from or written
    // to the secure storage.
    expect(secureStorage.reached).toBe(0);
  });
});

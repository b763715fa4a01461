import type { ShellWindow, WindowOptions } from "../../../shell/api/window.ts";
import { isDevelopmentMode } from "../../core/platform/is-development-mode.ts";
import { getPlatformShell } from "../../core/platform/platform-shell.ts";
import { messageOf } from "../../libs/message-of.ts";
import { capitalizeProvider } from "./known-providers.ts";
import { oauthRedirectUri } from "./oauth-redirect.ts";
import { getRunningOAuthService } from "./running-oauth-service.ts";

export interface OAuthWindowOptions {
  readonly authUrl: string;
  readonly provider: string;
  readonly state: string;
  /** Milliseconds; two minutes unless it is greater than 0. */
  readonly timeout?: number;
  readonly windowOptions?: WindowOptions;
}

const DEFAULT_TIMEOUT_MS = 120_000;

/** The window in which the user signs in at a provider. It serves one sign-in. */
export class OAuthWindow {
  readonly #options: OAuthWindowOptions;
  readonly #outcome = Promise.withResolvers<true>();
  #window: ShellWindow | undefined;
  #timer: NodeJS.Timeout | undefined;
  #hasEnded = false;

  constructor(options: OAuthWindowOptions) {
    this.#options = options;
    // A window may be closed before anybody waits for its outcome.
    this.#outcome.promise.catch(() => {});
  }

  /** Resolves once the user has signed in; rejects with the reason why not. */
  async open(): Promise<true> {
    const window = await getPlatformShell().windows.create(this.#describeWindow());
    if (this.#hasEnded) window.destroy();
    else this.#show(window);
    return this.#outcome.promise;
  }

  notifySuccess(): void {
    this.#cleanUp();
    this.#outcome.resolve(true);
  }

  notifyFailure(message: string): void {
    console.error("[OAuthWindow] OAuth flow failed:", message);
    this.#fail(message);
  }

  close(): void {
    this.#fail("OAuth window closed");
  }

  isOpen(): boolean {
    return this.#window !== undefined && !this.#window.isDestroyed();
  }

  #describeWindow(): WindowOptions {
    const { provider, windowOptions } = this.#options;
    return {
      width: 800,
      height: 600,
      title: `Sign in with ${capitalizeProvider(provider)}`,
      ...windowOptions,
      page: {
        devTools: isDevelopmentMode(),
        ...windowOptions?.page,
        bridgeScript: undefined,
        platformAccess: false,
        isolated: true,
        sandboxed: true,
      },
    };
  }

  #show(window: ShellWindow): void {
    const { authUrl, provider, timeout = 0 } = this.#options;
    this.#window = window;
    window.on("closed", () => {
      if (this.#window) this.#fail("OAuth window closed by user");
    });
    window.page.on("will-redirect", (redirect) => {
      if (!redirect.url.startsWith(oauthRedirectUri(provider))) return;
      redirect.cancel();
      void this.#completeSignIn(redirect.url);
    });
    this.#timer = setTimeout(() => this.#timeOut(), timeout > 0 ? timeout : DEFAULT_TIMEOUT_MS);
    // The window shows a page that failed to load, and a caught redirect ends the loading too.
    window.page.load(authUrl).catch(() => {});
  }

  async #completeSignIn(redirectUrl: string): Promise<void> {
    const { provider } = this.#options;
    try {
      const { searchParams } = new URL(redirectUrl);
      const code = searchParams.get("code");
      const state = searchParams.get("state");
      if (!code) throw new Error("Authorization code not found in callback URL");
      if (!state) throw new Error("State token not found in callback URL");
      const service = getRunningOAuthService();
      if (!service) throw new Error("OAuthService not initialized");
      const result = await service.handleCallback(provider, code, state);
      if (!result.success) throw new Error(result.error || "OAuth callback failed");
      this.notifySuccess();
    } catch (error) {
      console.error("[OAuthWindow] OAuth callback error:", error);
      this.notifyFailure(messageOf(error));
    }
  }

  #timeOut(): void {
    console.error("[OAuthWindow] OAuth flow timed out");
    this.#fail("OAuth process timed out");
  }

  #fail(message: string): void {
    this.#cleanUp();
    this.#outcome.reject(new Error(message));
  }

  #cleanUp(): void {
    this.#hasEnded = true;
    clearTimeout(this.#timer);
    const window = this.#window;
    this.#window = undefined;
    window?.destroy();
  }
}

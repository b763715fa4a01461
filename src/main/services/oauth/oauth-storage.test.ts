import { inspect } from "node:util";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { DIContainer } from "../../core/container/di-container.ts";
import { ServiceTokens } from "../../core/container/service-tokens.ts";
import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";
import { tempInfrastructure } from "../../database/testing/temp-infrastructure.ts";
import type { SecretStore } from "../secrets/secret-store.ts";
import { bindSecretServices } from "../secrets/testing/bind-secret-services.ts";
import { FakeSecureStorage } from "../secrets/testing/fake-secure-storage.ts";
import { OAuthStorage } from "./oauth-storage.ts";

const CREDENTIALS = { accessToken: "access", refreshToken: "refresh", tokenType: "Bearer", expiresAt: 1000 };
const STATE = {
  provider: "google",
  scopes: ["email"],
  createdAt: 1,
  expiresAt: 2,
  codeVerifier: "verifier",
  codeChallenge: "challenge",
  redirectUri: "http://localhost:3344/oauth2/google",
};

let secrets: SecretStore;
let storage: OAuthStorage;

beforeEach(() => {
  const container = bindSecretServices(tempInfrastructure(), new FakeSecureStorage());
  secrets = container.resolve(ServiceTokens.SecretStore);
  storage = new OAuthStorage(secrets);
});

afterEach(() => {
  vi.restoreAllMocks();
});

describe("OAuthStorage", () => {
  it("forgets a flow's records once they have expired", async () => {
    await storage.saveState("fresh", STATE, 60_000);
    await storage.saveCodeVerifier("fresh", "verifier", 60_000);
    expect([await storage.getState("fresh"), await storage.getCodeVerifier("fresh")]).toEqual([
      STATE,
      "verifier",
    ]);

    await storage.saveState("old", STATE, -1000);
    await storage.saveCodeVerifier("old", "verifier", -1000);
    expect([await storage.getState("old"), await storage.getCodeVerifier("old")]).toEqual([null, null]);
    expect(secrets.listSecretScopes()).toEqual(["oauth:pkce:fresh", "oauth:state:fresh"]);
  });

  it("keeps lapsed credentials, which can still be refreshed, and clears only its own secrets", async () => {
    secrets.storeSecret("oauth-token:readwise", "other");
    await storage.saveCredentials("google", CREDENTIALS);
    await storage.saveCredentials("unknown", CREDENTIALS);
    await storage.saveState("state", STATE, 60_000);
    expect(await storage.getCredentials("google")).toEqual(CREDENTIALS);
    expect(await storage.listProviders()).toEqual(["google"]);

    await storage.clearAll();
    expect(secrets.listSecretScopes()).toEqual(["oauth-token:readwise"]);
  });

  it("tells nobody the token of a sign-in in progress", async () => {
    const told = vi.fn();
    vi.spyOn(console, "error").mockImplementation(told);
    for (const name of ["kestrune.services.secret-store", "kestrune.services.secrets.repository"]) {
      const logger = OTelLoggerFactory.getLogger(name);
      for (const level of ["debug", "info", "error"] as const)
        vi.spyOn(logger, level).mockImplementation(told);
    }
    DIContainer.getInstance().resolve(ServiceTokens.CentralEventBus).subscribe(told);
    await storage.saveState("t0ken", STATE, 60_000);
    await storage.getState("t0ken");
    await storage.deleteState("t0ken");
    await storage.saveCodeVerifier("t0ken", "", 60_000).catch(told);
    expect(inspect(told.mock.calls, { depth: null })).toContain("oauth:state:[redacted]");
    expect(inspect(told.mock.calls, { depth: null })).not.toContain("t0ken");
  });

  it("gives nothing for a damaged record and logs no part of it", async () => {
    const log = vi.spyOn(console, "error").mockImplementation(() => {});
    secrets.storeSecret("oauth:google:credentials", "ya29.secret");
    expect(await storage.getCredentials("google")).toBeNull();
    expect(log).toHaveBeenCalledOnce();
    expect(String(log.mock.calls[0])).not.toContain("ya29");
  });
});

/*
 * Tests which secrets an import gets, with a store that answers from the shared `secrets`
 * variable. The store reads the variable at each call, so a test may assign new contents after the
 * binding.
 */
import { beforeEach, expect, it } from "vitest";
import { DIContainer } from "../../../core/container/di-container.ts";
import { ServiceTokens } from "../../../core/container/service-tokens.ts";
import { bindServices } from "../../../services/testing/bind-services.ts";
import { resolveCredentialsForPlugin } from "./resolve-credentials.ts";
import { importRequest } from "./testing/start-imports.ts";

/**
 * An alias: the scopes and the message below show that it is resolved to `readwise`.
 */
const REMOTE = importRequest({ datasourceName: "readwise-reader-remote" });

let secrets: Record<string, string>;

beforeEach(() => {
  secrets = {};
  bindServices({ SecretStore: { fetchSecret: async (scope: string) => secrets[scope] ?? null } });
  // Vitest runs a function returned from `beforeEach` after the test, so no binding outlives it.
  return () => DIContainer.getInstance().reset();
});

it("gives a web service's importer its secrets, and others none", async () => {
  // The blank token is dropped and the third belongs to another scope, which leaves one secret.
  secrets = { "api-token:readwise": "key", "oauth-token:readwise": " ", "bearer-token:mail": "other" };
  expect(await resolveCredentialsForPlugin(REMOTE)).toEqual({ "api-key": "key" });
  expect(await resolveCredentialsForPlugin(importRequest())).toBeUndefined();
  expect(await resolveCredentialsForPlugin({ ...REMOTE, forceReparse: true })).toEqual({});
});

it("tells the user what is missing", async () => {
  secrets = { "api-token:readwise": "  " };
  await expect(resolveCredentialsForPlugin(REMOTE)).rejects.toThrow(
    "No credentials configured for plugin 'readwise'. Please add your API credentials in Settings.",
  );
  DIContainer.getInstance().removeBinding(ServiceTokens.SecretStore);
  // The store is now gone, yet the name `a b` below still fails as invalid, because names are
  // checked first.
  await expect(resolveCredentialsForPlugin(REMOTE)).rejects.toThrow(/^Cannot resolve credentials/);
  await expect(resolveCredentialsForPlugin(importRequest({ datasourceName: "a b" }))).rejects.toThrow(
    /^Invalid plugin name/,
  );
});

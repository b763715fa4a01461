/*
 * Registers the store of vectors against temporary databases and checks which provider is bound
 * and where it keeps its files. Both the environment and the container outlive a single test, so
 * both are reset after each one.
 */
import { dirname, join } from "node:path";
import { afterEach, expect, it, vi } from "vitest";
import { DIContainer } from "../../core/container/di-container.ts";
import { ServiceTokens } from "../../core/container/service-tokens.ts";
import { CentralEventBus } from "../../core/event-bus/central-event-bus.ts";
import { tempInfrastructure } from "../../database/testing/temp-infrastructure.ts";
import type { LanceDBProvider } from "../../services/vectors/lancedb/lance-db-provider.ts";
import { resolveLanceDbRootPath } from "../../services/vectors/resolve-lance-db-root-path.ts";
import { registerVectorInfrastructure } from "./register-vector-infrastructure.ts";

const VAULT = "550e8400-e29b-41d4-a716-446655440000";

afterEach(() => {
  vi.unstubAllEnvs();
  DIContainer.getInstance().reset();
});

/**
 * Stubs both variables in every case, so that the machine's own settings play no part. The path is
 * left empty unless a test chooses one.
 */
function register(provider: string, lancedbPath = "") {
  vi.stubEnv("KESTRUNE_VECTOR_PROVIDER", provider);
  vi.stubEnv("KESTRUNE_LANCEDB_PATH", lancedbPath);
  const { connectionManager } = tempInfrastructure();
  const container = DIContainer.getInstance();
  registerVectorInfrastructure(container, connectionManager, new CentralEventBus());
  return { connectionManager, infrastructure: container.resolve(ServiceTokens.VectorInfrastructure) };
}

// An empty provider name selects LanceDB, which the cast below relies on.
it.each(["", "/vectors"])("keeps a vault's vectors where the workers look for them: %j", (chosenPath) => {
  const { connectionManager, infrastructure } = register("", chosenPath);
  const { provider, collectionManager, providerState } = infrastructure;
  expect(providerState).toBe("ready");
  const rootPath = (provider as LanceDBProvider).rootPathForCollection(
    collectionManager.resolve(VAULT, "blocks"),
  );
  // The provider and the function that works out the path separately must agree, or vectors would
  // be written in one place and sought in another.
  expect(rootPath).toBe(resolveLanceDbRootPath(connectionManager, VAULT));
  const vaultFolder = dirname(connectionManager.getDatabasePath(`vault-${VAULT}.db`));
  // A chosen path is taken as it is, "/vectors" for instance. Without one the vectors lie in
  // "lancedb" beside the vault's database.
  expect(rootPath).toBe(chosenPath || join(vaultFolder, "lancedb"));
});

it("takes the store that the environment names, or fails", () => {
  expect(register("sqlite-vec").infrastructure.provider.name).toBe("sqlite-vec");
  // An unknown name is thrown to the caller and not replaced by the default.
  expect(() => register("other")).toThrow("Unsupported KESTRUNE_VECTOR_PROVIDER 'other'");
});

/*
 * Makes up a complete execution context from a user id and a list of vaults, reading nothing from
 * outside but the clock. The vaults decide the active vault, the working directory and the file
 * rights. One reading of the clock serves the context id, the session id and both session times,
 * so they agree.
 */
import type { ExecutionContextState, VaultRecord } from "../../database/context/execution-context-state.ts";

const TEST_VAULTS: readonly VaultRecord[] = [
  { id: "vault-1", name: "Test Vault", path: "/tmp/test-vaults/vault-1" },
];
const TEST_APP_DATA_PATH = "/tmp/test-appdata";

export type MockExecutionContext = Omit<ExecutionContextState, "userConfig" | "tier">;

/** A user's context for tests, and for system work that has to run while no user is active. */
export function createMockExecutionContext(
  userId = "test-user",
  vaults: readonly VaultRecord[] = TEST_VAULTS,
): MockExecutionContext {
  const now = Date.now();
  const vaultIds = vaults.map(({ id }) => id);
  const vaultRoots = vaultIds.map((id) => `vault://${id}/`);
  return {
    id: `mock-ctx-${userId}-${now}`,
    type: "user",
    actorId: userId,
    environment: {
      vaults,
      ...(vaults[0] && { activeVaultId: vaults[0].id }),
      appDataPath: TEST_APP_DATA_PATH,
      workingDirectory: vaults[0]?.path ?? TEST_APP_DATA_PATH,
    },
    capabilities: {
      filesystem: {
        permissions: { readable: vaultRoots, writable: vaultRoots, deletable: vaultRoots },
        quotas: { maxFileSize: 100 * 1024 ** 2, maxTotalSize: 1024 ** 3, maxOperationsPerMinute: 1000 },
      },
      llm: {
        providers: ["openai"],
        quotas: { maxCallsPerDay: 1000, maxTokensPerCall: 100_000, maxConcurrentCalls: 5 },
      },
      commands: { allowedCommands: ["*"] },
      network: { allowedDomains: ["*"] },
      data: { allowedVaults: vaultIds, canCreateVaults: true, canDeleteVaults: true },
    },
    runtime: {
      sessionId: `test-session-${now}`,
      sessionStarted: now,
      lastActivity: now,
      openFiles: [],
      activeProcesses: [],
    },
  };
}

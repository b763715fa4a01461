/*
 * Runs the clearing action through a real ActionRegistry. The first test replaces the deletion
 * with a mock and looks at approval and input; the second uses the real cleaner and a real
 * receipts database, to see what is left after the database that records the action has itself
 * been deleted.
 */
import { expect, it, onTestFinished, vi } from "vitest";
import { agentContext, userContext } from "../../database/testing/test-contexts.ts";
import { ActionRegistry } from "../../services/action-registry/action-registry.ts";
import type { HITLApprovalRequest } from "../../services/action-registry/hitl-adapter.ts";
import { ReceiptStore } from "../../services/receipts/receipt-store.ts";
import { fixedReceiptDatabase } from "../../services/receipts/testing/fixed-receipt-database.ts";
import { bindServices } from "../../services/testing/bind-services.ts";
import { startVaults } from "../../services/vault/testing/start-vaults.ts";
import { createClearUserDataAction } from "./create-clear-user-data-action.ts";
import { UserDataCleaner } from "./user-data-cleaner.ts";

it("clears what a person has seen and allowed", async () => {
  const clear = vi.fn(async () => ({
    success: true,
    results: { agents: { success: true } },
    restartRequired: true,
  }));
  const registry = new ActionRegistry();
  registry.register(createClearUserDataAction(clear));
  // Rejects at first, so that the first call shows what happens without consent; later calls are
  // approved.
  const requestApproval = vi.fn(async (_request: HITLApprovalRequest) => ({ status: "rejected" }) as const);
  registry.setHITLAdapter({ requestApproval });
  const invoke = (categories: string[], context = userContext()) =>
    registry.invoke("system.clearUserData", { categories }, context, { surface: "in-app" });

  // Even an agent with the trusted level has to ask, and after the rejection nothing was deleted.
  expect(await invoke(["agents", "vaults"], agentContext("trusted"))).toMatchObject({ success: false });
  expect(clear).not.toHaveBeenCalled();
  expect(requestApproval.mock.lastCall?.[0]).toMatchObject({
    approvalData: {
      summary: "Delete 2 Clear Data categories.",
      affects: "Agents, Vaults",
      riskLevel: "high",
    },
  });
  // The mock's type knows only "rejected", hence the cast.
  requestApproval.mockResolvedValue({ status: "approved" } as never);
  expect(await invoke(["agents"])).toMatchObject({ success: true, data: { restartRequired: true } });
  expect(requestApproval.mock.lastCall?.[0]).toMatchObject({
    approvalData: { summary: "Delete 1 Clear Data category." },
  });
  // Approval would be given here, but no category has this name, so the input doesn't fit the
  // schema.
  expect(await invoke(["everything"])).toMatchObject({ success: false });
});

it("leaves a receipt, also when the receipts are deleted, and has the user open the application anew", async () => {
  const { appDataPath, api } = await startVaults();
  vi.stubEnv("TEST_HARNESS", "true");
  vi.stubEnv("TEST_DATA_PATH", appDataPath);
  onTestFinished(() => void vi.unstubAllEnvs());
  const { connectionManager, migrationManager } = api.infra;
  // Asks for the connection each time, because clearing the agents' data closes the one that was
  // open before.
  const connect = () => connectionManager.getConnection("agent-receipts.db");
  const publish = vi.fn();
  bindServices({ UserDataCleaner: new UserDataCleaner(), CentralEventBus: { publish } });
  await migrationManager.migrate("agent-receipts.db", "agent-receipts");
  const connection = connect();
  const receipts = new ReceiptStore({ ...fixedReceiptDatabase(connection), connect });
  const registry = new ActionRegistry(undefined, () => receipts);
  registry.register(createClearUserDataAction());
  registry.setHITLAdapter({ requestApproval: async () => ({ status: "approved" }) });

  const input = { categories: ["agents"] };
  const options = { surface: "in-app" } as const;
  const result = await registry.invoke("system.clearUserData", input, userContext(), options);
  expect(result).toMatchObject({ success: true, data: { success: true } });
  expect(publish.mock.lastCall?.[0].data.message).toContain("open it again");
  // Another connection shows that the database was closed and opened anew. The single row below is
  // therefore the receipt of the deletion, written into the new database.
  expect(connect()).not.toBe(connection);
  expect(connect().all("SELECT action_id FROM action_invocations")).toEqual([
    { action_id: "system.clearUserData" },
  ]);
});

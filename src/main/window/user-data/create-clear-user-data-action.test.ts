import { expect, it, vi } from "vitest";
import { agentContext, userContext } from "../../database/testing/test-contexts.ts";
import { ActionRegistry } from "../../services/action-registry/action-registry.ts";
import type { HITLApprovalRequest } from "../../services/action-registry/hitl-adapter.ts";
import { createClearUserDataAction } from "./create-clear-user-data-action.ts";

it("clears what a person has seen and allowed", async () => {
  const clear = vi.fn(async () => ({
    success: true,
    results: { agents: { success: true } },
    restartRequired: true,
  }));
  const registry = new ActionRegistry();
  registry.register(createClearUserDataAction(clear));
  const requestApproval = vi.fn(async (_request: HITLApprovalRequest) => ({ status: "rejected" }) as const);
  registry.setHITLAdapter({ requestApproval });
  const invoke = (categories: string[], context = userContext()) =>
    registry.invoke("system.clearUserData", { categories }, context, { surface: "in-app" });

  expect(await invoke(["agents", "vaults"], agentContext("trusted"))).toMatchObject({ success: false });
  expect(clear).not.toHaveBeenCalled();
  expect(requestApproval.mock.lastCall?.[0]).toMatchObject({
    approvalData: {
      summary: "Delete 2 Clear Data categories.",
      affects: "Agents, Vaults",
      riskLevel: "high",
    },
  });
  requestApproval.mockResolvedValue({ status: "approved" } as never);
  expect(await invoke(["agents"])).toMatchObject({ success: true, data: { restartRequired: true } });
  expect(requestApproval.mock.lastCall?.[0]).toMatchObject({
    approvalData: { summary: "Delete 1 Clear Data category." },
  });
  expect(await invoke(["everything"])).toMatchObject({ success: false });
});

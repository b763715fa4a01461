/*
 * Registers the discovery actions over a stubbed service and asks for the same scan report once as
 * a user and once as an agent. Only the user may get it.
 */
import { expect, it } from "vitest";
import { agentContext, userContext } from "../../database/testing/test-contexts.ts";
import { ActionRegistry } from "../action-registry/action-registry.ts";
import { createSourceDiscoveryActions } from "./create-source-discovery-actions.ts";
import type { SourceDiscoveryService } from "./source-discovery-service.ts";

it("tells agents nothing of somebody's files unasked", async () => {
  const counts = { new: 0, update: 0, unchanged: 0, choose: 0, ignored: 0 };
  const report = { findings: [], total: 0, counts };
  // One method is enough: creating the actions calls nothing on the service, and only the report
  // is asked for.
  const service = { getScanReport: async () => report } as unknown as SourceDiscoveryService;
  const actions = new ActionRegistry();
  for (const action of createSourceDiscoveryActions(service, async () => ({ scanId: 1 }))) {
    actions.register(action);
  }
  const ask = (context: ReturnType<typeof userContext>) =>
    actions.invoke("discovery.getScanReport", { vaultId: "vault-1", scanId: 1 }, context, {
      surface: "in-app",
    });
  expect(await ask(userContext("vault-1"))).toMatchObject({ success: true, data: report });
  // Vault, input and surface are the same as above, so only the context can make the difference.
  expect(await ask(agentContext("trusted", "vault-1"))).toMatchObject({ success: false });
});

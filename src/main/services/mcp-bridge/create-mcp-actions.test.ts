import { expect, it, vi } from "vitest";
import { agentContext } from "../../database/testing/test-contexts.ts";
import { ActionRegistry } from "../action-registry/action-registry.ts";
import { createMcpActions } from "./create-mcp-actions.ts";

it("An agent neither lets AI programs in nor shuts them out unless the user agrees", async () => {
  const handleStartServer = vi.fn();
  const handleStopServer = vi.fn();
  const registry = new ActionRegistry();
  for (const action of createMcpActions({ handleStartServer, handleStopServer })) registry.register(action);
  const requestApproval = vi.fn(async () => ({ status: "rejected" }) as const);
  registry.setHITLAdapter({ requestApproval });
  for (const id of ["mcp.startServer", "mcp.stopServer"]) {
    await registry.invoke(id, {}, agentContext("trusted", "vault-1"), { surface: "in-app" });
  }
  expect(requestApproval).toHaveBeenCalledTimes(2);
  expect([handleStartServer, handleStopServer].map(({ mock }) => mock.calls)).toEqual([[], []]);
});

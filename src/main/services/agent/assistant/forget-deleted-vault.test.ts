import { mkdirSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { expect, it, vi } from "vitest";
import { VaultEventType } from "../../../../../shared/channels/vault.ts";
import { createBusEvent } from "../../../core/event-bus/bus-event.ts";
import { tempFolder } from "../../../libs/testing/temp-folder.ts";
import { bindServices } from "../../testing/bind-services.ts";
import { provideUserData } from "../testing/provide-user-data.ts";
import { startAgents } from "../testing/start-agents.ts";

it("forgets what was searched for in a vault, and what programs outside have asked about it, at the next start at the latest", async () => {
  const { agents, eventBus } = await startAgents();
  provideUserData();
  const folder = tempFolder();
  const locate = (vaultId: string) => join(folder, vaultId, `${vaultId}.db`);
  const removed = locate("vault-removed");
  mkdirSync(dirname(removed));
  writeFileSync(removed, "");
  const getVault = async (id: string) => (id === "vault-kept" ? { id, path: "", name: "" } : null);
  const forgetSearches = vi.fn();
  bindServices({
    FileSystemInfra: { vaultService: { getVault, getVaultDatabasePath: locate } },
    VaultSubsystem: {
      forgetDeletedVaults: (forget: (vaultId: string) => Promise<void>) => forget("vault-cut-off"),
    },
    SessionService: { getStorage: () => ({ forgetSearches }) },
  });
  const manager = await agents.getHITLManager();
  const ada = { contextId: "c", actorId: "ada", actorType: "user" } as const;
  for (const vaultId of ["vault-kept", "vault-removed", "vault-deleted", "vault-former"]) {
    await manager.createRequest({
      executionId: vaultId,
      type: "approval",
      title: "Create a project about the divorce",
      requestedBy: ada,
      respondTo: ada,
      metadata: { actionId: "project.create", vaultId },
    });
  }
  const store = await agents.getJobStore();
  const { id: jobId } = await store.createJob({
    type: "workflow",
    source: "agent",
    input: { about: "the divorce" },
    metadata: { context: { vaultId: "vault-former" } },
  });
  await store.moveJob((await store.pollNextJob())!.id, ["running"], { status: "completed" });
  const listAsked = async () => (await store.queryRequests({})).map(({ executionId }) => executionId);

  const deletion = { vaultId: "vault-deleted", areRecordsDeleted: true };
  eventBus.publish(
    createBusEvent({
      type: VaultEventType.VAULT_DELETED,
      category: "SYSTEM",
      severity: "info",
      data: deletion,
    }),
  );
  await vi.waitFor(async () => expect(await listAsked()).not.toContain("vault-deleted"), 20_000);
  expect(await listAsked()).toContain("vault-former");
  await agents.resume();
  expect(await listAsked()).toEqual(["vault-removed", "vault-kept"]);
  expect(await store.getJob(jobId)).toBeUndefined();
  expect(forgetSearches.mock.calls.flat()).toEqual([
    { vaultId: "vault-deleted" },
    { vaultId: "vault-cut-off" },
  ]);
});

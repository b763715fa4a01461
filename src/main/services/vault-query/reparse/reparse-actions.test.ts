import { expect, it, vi } from "vitest";
import type { HITLApprovalRequest } from "../../action-registry/hitl-adapter.ts";
import { testInvocation } from "../../action-registry/testing/test-invocation.ts";
import {
  agentOf,
  startVaultActions,
  USER,
  VAULT,
} from "../../block-navigation/testing/start-vault-actions.ts";
import { createReparseBlocksAction } from "./create-reparse-blocks-action.ts";
import { createRevertReparseAction, REVERTS_NO_REPARSE } from "./create-revert-reparse-action.ts";
import { createReparseDispatcher, type ReparseDispatcher } from "./reparse-dispatcher.ts";

async function start() {
  const dispatchReparse = vi.fn<ReparseDispatcher["dispatchReparse"]>(async () => ({ accepted: true }));
  const started = await startVaultActions((parts) => [
    createReparseBlocksAction({ ...parts, dispatcher: { dispatchReparse } }),
    createRevertReparseAction({ handler: REVERTS_NO_REPARSE }),
  ]);
  const { addBlock, addDatastore, ask, registry } = started;
  const ofMail = { datastore: addDatastore({ guid: "mail", name: "Mail" }) };
  const ofChats = { datastore: addDatastore({ guid: "chats", name: "" }) };
  const mails = [addBlock("a", ofMail), addBlock("b", ofMail)];
  const chats = [addBlock("c", ofChats)];
  const approve = vi.fn(
    async (_: HITLApprovalRequest): Promise<{ status: "approved" }> => ({ status: "approved" }),
  );
  registry.setHITLAdapter({ requestApproval: approve });
  const reparse = (blockIds: readonly number[], caller = USER) =>
    ask("vault.reparseBlocks", { blockIds }, caller);
  return { ...started, approve, chats, dispatchReparse, mails, reparse };
}

it("parses datastores anew once a person has seen which ones", async () => {
  const { approve, chats, dispatchReparse, mails, reparse, vault } = await start();
  const [mail = 0, lost = 0] = mails;
  approve.mockImplementationOnce(async () => {
    vault.run("DELETE FROM block WHERE _id = ?", lost);
    return { status: "approved" };
  });
  const outcome = { reparsed: 2, failed: 1, failedBlockIds: [lost] };
  expect(await reparse([mail, ...chats, lost])).toEqual(outcome);
  expect(approve.mock.calls).toMatchObject([
    [
      {
        planPreviewData: {
          plan: {
            steps: [
              { inputs: { datastoreId: "mail", datastoreName: "Mail", blockCount: 2 }, affectsBlockCount: 2 },
              { inputs: { datastoreId: "chats", datastoreName: "chats", blockCount: 1 } },
            ],
            affectsBlockCount: 3,
            confidence: "high",
          },
          resolvedBlockIds: [mail, lost, ...chats],
          hasCompensation: false,
        },
      },
    ],
  ]);
  const dispatched = dispatchReparse.mock.calls.map(([request]) => request);
  expect(dispatched).toEqual(["mail", "chats"].map((datastoreId) => ({ datastoreId, vaultId: VAULT })));
});

it("goes on with the other datastores when one is refused", async () => {
  const { chats, dispatchReparse, mails, reparse } = await start();
  dispatchReparse.mockResolvedValueOnce({ accepted: false, message: "Busy" });
  expect(await reparse([...mails, ...chats])).toEqual({ reparsed: 1, failed: 2, failedBlockIds: mails });
  dispatchReparse.mockRejectedValueOnce(new Error("No imports"));
  expect(await reparse(mails)).toEqual({ reparsed: 0, failed: 2, failedBlockIds: mails });
});

it("touches nothing when a block isn't there for the caller", async () => {
  const { approve, dispatchReparse, mails, notes, parts, reparse } = await start();
  const violation = `vault-scope-violation — 1 block(s) not in vault '${VAULT}'`;
  expect(await reparse([...mails, 999])).toContain(violation);
  expect(await reparse(mails.slice(1), agentOf(notes))).toContain(violation);
  const action = createReparseBlocksAction({ ...parts, dispatcher: { dispatchReparse } });
  await expect(action.execute({ blockIds: [...mails, 999] }, testInvocation(USER.ctx))).rejects.toThrow(
    violation,
  );
  expect(approve).not.toHaveBeenCalled();
  expect(dispatchReparse).not.toHaveBeenCalled();
});

it("can't take a reparse back, and only the application may try", async () => {
  const { ask } = await start();
  const blockIds = [1, 2, 3];
  const revert = (surface: "internal" | "mcp") =>
    ask("vault.revertReparse", { blockIds }, { ...USER, surface });
  expect(await revert("internal")).toContain("all 3 block(s) failed to revert");
  expect(await revert("mcp")).not.toContain("failed to revert");
});

it("starts an import that takes what the datastore has", async () => {
  const handleStartImport = vi.fn(async () => ({ accepted: false, importId: "1", message: "Busy" }) as const);
  const dispatcher = createReparseDispatcher(() => ({ handleStartImport }));
  const request = { datastoreId: "mail", vaultId: VAULT };
  expect(await dispatcher.dispatchReparse(request)).toEqual({ accepted: false, message: "Busy" });
  expect(handleStartImport).toHaveBeenCalledWith(expect.objectContaining({ ...request, forceReparse: true }));
});

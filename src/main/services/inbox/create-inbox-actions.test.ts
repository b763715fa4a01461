import { expect, it } from "vitest";
import { agentContext, userContext } from "../../database/testing/test-contexts.ts";
import { ActionRegistry } from "../action-registry/action-registry.ts";
import type { DatastoreKey } from "../datastore/datastore-queries.ts";
import { bindServices } from "../testing/bind-services.ts";
import { createInboxActions, type InboxOperations, UNKNOWN_INBOX } from "./create-inbox-actions.ts";

it("tells agents of the inboxes of vaults that are open to them, and lets only people change any", async () => {
  const config = { vaultId: "vault-1", enabled: true, folderPath: null, createdAt: 1, updatedAt: 1 };
  const status = { ...UNKNOWN_INBOX.status, folderPath: "/inbox" };
  const open = { path: "/inbox/notes.md", datastoreGuid: "open" };
  const unsupported = { path: "/inbox/HIV test.xyz", datastoreGuid: null };
  const closed = { path: "/inbox/diary.md", datastoreGuid: "closed" };
  const findDatastoreOpenToAi = async (_: string, { value }: DatastoreKey) => (value === "open" ? 1 : null);
  bindServices({ DatastoreSubsystem: { service: { findDatastoreOpenToAi } } });
  const entries = [open, unsupported, closed].map((entry, rowId) => ({
    ...entry,
    rowId,
    status: "imported",
    reason: null,
    importId: null,
    at: 1,
  }));
  const operations = {
    getConfig: () => ({ config }),
    getStatus: async () => ({ ...status, entries }),
    retry: async () => ({ retried: true }),
  };
  const actions = new ActionRegistry();
  for (const action of createInboxActions(operations as unknown as InboxOperations)) actions.register(action);
  const agent = agentContext("trusted", "vault-1");
  const ask = async (
    actionId: string,
    vaultId: string,
    context = agent,
    surface: "in-app" | "mcp" = "mcp",
  ) => {
    const answer = await actions.invoke(actionId, { vaultId, rowId: 1 }, context, { surface });
    return answer.success ? answer.data : answer.error.type;
  };
  expect(await ask("inbox.getStatus", "vault-1")).toEqual({ ...status, entries: entries.slice(0, 1) });
  const ada = userContext("vault-1");
  ada.updatePath("environment", "activeVaultId", "vault-1");
  expect(await ask("inbox.getStatus", "vault-1", ada, "in-app")).toEqual({ ...status, entries });
  expect(await ask("inbox.getStatus", "vault-2")).toEqual(UNKNOWN_INBOX.status);
  expect(await ask("inbox.getConfig", "vault-1")).toEqual({ config });
  expect(await ask("inbox.getConfig", "vault-2")).toEqual({ config: null });
  expect(await ask("inbox.retry", "vault-1")).toEqual(expect.any(String));
  expect(await ask("inbox.retry", "vault-1", userContext("vault-1"), "in-app")).toEqual({ retried: true });
});

/*
 * Checks which agent a conversation is bound to and which project an agent works for, against
 * temporary databases. Each test prepares its own thread manager and agent storage, with the
 * default agent already stored. Only the registry is a stub.
 */
import { expect, it } from "vitest";
import { tempActorsDatabase } from "../../../database/testing/temp-actors-database.ts";
import { AgentStorage } from "../agents/agent-storage.ts";
import { DEFAULT_SYSTEM_AGENT } from "../agents/default-system-agent.ts";
import { ThreadAgentResolutionError } from "../errors/agent-binding-errors.ts";
import { openConversation } from "../memory/history/testing/open-conversation.ts";
import { ThreadManager } from "../memory/threads/thread-manager.ts";
import { ThreadAuthority } from "./thread-authority.ts";

async function prepare() {
  const { connection } = await openConversation();
  const threadManager = new ThreadManager(connection);
  const storage = new AgentStorage(await tempActorsDatabase());
  await storage.ensureDefaultAgentExists(DEFAULT_SYSTEM_AGENT);
  // The stub knows no agent, so every project id found below must come from storage.
  const registry = { getAgentConfig: () => undefined };
  return { threadManager, storage, authority: new ThreadAuthority({ threadManager, storage, registry }) };
}

it("knows who answers in a conversation", async () => {
  const { threadManager, authority } = await prepare();
  const begin = (agentId: string) => threadManager.create({ agentId, vaultId: "vault-1" });
  const byDefault = await begin(DEFAULT_SYSTEM_AGENT.id);
  // An empty agent id is taken as none, so the binding is null and no lookup can fail.
  const byNobody = await begin("");
  // No such agent was ever stored. The conversation exists, but asking for its binding is an error
  // and doesn't fall back to the default agent.
  const byGone = await begin("project:vault-1:9");
  const bindingOf = ({ id }: { id: string }) => authority.requireThreadAgentBinding(id);
  expect(await bindingOf(byDefault)).toEqual({ creatorAgentId: DEFAULT_SYSTEM_AGENT.id });
  expect(await bindingOf(byNobody)).toEqual({ creatorAgentId: null });
  await expect(bindingOf(byGone)).rejects.toThrow(ThreadAgentResolutionError);
  await expect(bindingOf({ id: "unknown" })).rejects.toThrow("thread=unknown: Thread not found");
});

// The third row is refused because the vaults differ. The fourth has the right vault but no stored
// agent. The last two have no project agent's id at all.
it.each([
  ["project:vault-1:7", undefined, "7"],
  ["project:vault-1:7", "vault-1", "7"],
  ["project:vault-1:7", "vault-2", null],
  ["project:vault-1:8", "vault-1", null],
  [DEFAULT_SYSTEM_AGENT.id, "vault-1", null],
  [undefined, "vault-1", null],
])("the agent %s works in the vault %s for the project %s", async (agentId, vaultId, projectId) => {
  const { storage, authority } = await prepare();
  // The project goes in as the number 7 and is expected back as the string "7".
  await storage.insertProjectAgent({
    id: "project:vault-1:7",
    name: "Garden",
    vaultId: "vault-1",
    projectId: 7,
  });
  expect(await authority.resolveAgentProjectId(agentId, vaultId)).toBe(projectId);
});

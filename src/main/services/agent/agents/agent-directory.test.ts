/*
 * Runs AgentDirectory against a real AgentStorage on a temporary database with two users, of whom
 * "ada" is the active one; only `refreshAgent` is a mock. Each test starts from a new database in
 * which the default agent isn't stored yet, so tests that change that agent call `list` first.
 */
import { beforeEach, expect, it, vi } from "vitest";
import { addUser, tempActorsDatabase } from "../../../database/testing/temp-actors-database.ts";
import { DEFAULT_AGENT_ID } from "./agent-configuration.ts";
import { AgentDirectory } from "./agent-directory.ts";
import { AgentStorage } from "./agent-storage.ts";
import { DEFAULT_SYSTEM_AGENT } from "./default-system-agent.ts";

const refreshAgent = vi.fn(async () => {});
let storage: AgentStorage;
let agents: AgentDirectory;

beforeEach(async () => {
  refreshAgent.mockClear();
  const database = await tempActorsDatabase();
  addUser(database, "ada", true);
  addUser(database, "ben");
  storage = new AgentStorage(database);
  agents = new AgentDirectory({ storage, refreshAgent, getActiveUserId: async () => "ada" });
});

it("A user makes, changes and deletes agents", async () => {
  const { id } = await agents.create({
    name: "Mira",
    model: "gpt-5.5",
    instructions: "Rhyme.",
    toolIds: ["a"],
  });
  const changed = await agents.update(id, { model: "grok-4", icon: "feather" });
  expect(changed).toMatchObject({
    name: "Mira",
    model: "grok-4",
    icon: "feather",
    toolIds: ["a"],
    kind: "own",
  });
  // One call comes from `create` and one from `update`, since each has to hand its stored row on
  // to the running agents.
  expect(refreshAgent).toHaveBeenCalledTimes(2);
  expect((await agents.list()).map((agent) => agent.id)).toEqual([DEFAULT_AGENT_ID, id]);
  await agents.delete(id);
  // A deleted agent is refreshed too, so that whatever runs under its id learns that the row is
  // gone.
  expect(refreshAgent).toHaveBeenLastCalledWith(id);
  expect(await agents.list()).toHaveLength(1);
});

it("The default agent can be changed back to what it was", async () => {
  // `list` is what stores the default agent; without it, `update` would fail with "Agent not
  // found".
  await agents.list();
  await agents.update(DEFAULT_AGENT_ID, { model: "grok-4", instructions: "Rhyme." });
  const { model, instructions } = DEFAULT_SYSTEM_AGENT;
  expect(await agents.update(DEFAULT_AGENT_ID, { model: null, instructions: null })).toMatchObject({
    model,
    instructions,
  });
  await expect(agents.delete(DEFAULT_AGENT_ID)).rejects.toThrow("can't be deleted");
});

it("Only what is reached from outside has rights for each action", async () => {
  await storage.insertConnectionAgent({ id: "connection:v1", name: "Bot", vaultId: "v1", ownerId: "ada" });
  const actionPolicies = { "note.delete": "block" } as const;
  expect(await agents.update("connection:v1", { actionPolicies })).toMatchObject({ actionPolicies });
  expect(await agents.update("connection:v1", { actionPolicies: null })).toMatchObject({
    actionPolicies: null,
  });
  // `update` looks for the row before it checks the kind, so the default agent must exist for the
  // refusal to be the one expected here.
  await agents.list();
  await expect(agents.update(DEFAULT_AGENT_ID, { actionPolicies })).rejects.toThrow(
    "Only agents of connections",
  );
});

it("Nobody sees or touches another user's agents", async () => {
  await storage.insertConnectionAgent({ id: "connection:v2", name: "Bot", vaultId: "v2", ownerId: "ben" });
  expect(await agents.list()).toHaveLength(1);
  // The error is the same as for an id that nobody has.
  await expect(agents.update("connection:v2", { name: "Mine" })).rejects.toThrow("Agent not found");
});

it("Agents of a vault that is gone aren't listed", async () => {
  await storage.insertProjectAgent({ id: "project:gone:1", name: "Moving", vaultId: "gone", projectId: 1 });
  // AgentDirectory itself filters by id and owner only; leaving out agents of a missing vault is
  // up to `listAgentsInReach`.
  expect((await agents.list()).map(({ id }) => id)).toEqual([DEFAULT_AGENT_ID]);
});

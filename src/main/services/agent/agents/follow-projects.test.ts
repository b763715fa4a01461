import { expect, it } from "vitest";
import { subscribeToProjectEvents } from "./follow-projects.ts";

it("has the agents of projects run as these are now", async () => {
  const handlers = new Map<string, (data: unknown) => Promise<void>>();
  const agents = new Set<string>();
  const registry = {
    removeProjectAgentById: (id: string) => void agents.delete(id),
    getOrCreateProjectAgent: async ({ vaultId, projectId }: { vaultId: string; projectId: number }) => {
      agents.add(`project:${vaultId}:${projectId}`);
      return {} as never;
    },
  };
  const created: string[] = [];
  subscribeToProjectEvents(
    (type, handler) => handlers.set(type, handler),
    async () => registry,
    async (agentId) => void created.push(agentId),
  );
  const tell = (event: string, data: object) => handlers.get(`project:${event}`)?.(data);
  const own = { agentId: "project:1a:7", vaultId: "1a", projectId: 7 };

  await tell("created", { ...own, project: { _id: 7, guid: "g", name: "Garden" } });
  await tell("created", { ...own, agentId: "project:1a:8" });
  await tell("created", { vaultId: "1a", project: { _id: 9, guid: "g", name: "Nobody's" } });
  expect([...agents]).toEqual(["project:1a:7"]);
  await tell("archived", own);
  expect(agents.size).toBe(0);
  await tell("unarchived", own);
  await tell("updated", { ...own, updates: { name: "Kitchen garden" } });
  expect([...agents]).toEqual(["project:1a:7"]);
  expect(created).toEqual(["project:1a:7"]);
});

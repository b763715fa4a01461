import type { Page } from "puppeteer-core";
import { expect, it } from "vitest";
import type { AgentSettings } from "../shared/agent/agent-settings.ts";
import { AgentIpcChannel } from "../shared/channels/agent.ts";
import { ask } from "./support/ask.ts";
import { startApplication } from "./support/start.ts";

it("The user's agents are there again after a restart", async () => {
  const first = startApplication();
  const page = await first.mainPage();
  expect((await listAgents(page)).map(({ name }) => name)).toEqual(["Kestrune Assistant"]);
  const agent = { name: "Mira", model: "openai/gpt-5.5", instructions: "Rhyme.", toolIds: [] };
  const created = await ask(page, AgentIpcChannel.CREATE_AGENT, agent);
  const { id: agentId } = (created as { data: AgentSettings }).data;
  const changes = { icon: "feather", model: "anthropic/claude-opus-4-6" };
  await ask(page, AgentIpcChannel.UPDATE_AGENT, { agentId, changes });
  first.process.kill("SIGTERM");
  await first.ended;

  const restarted = await startApplication({ userDataFolder: first.userDataFolder }).mainPage();
  expect((await listAgents(restarted))[1]).toMatchObject({ ...agent, ...changes });
  await ask(restarted, AgentIpcChannel.DELETE_AGENT, { agentId });
  expect(await listAgents(restarted)).toHaveLength(1);
});

async function listAgents(page: Page): Promise<AgentSettings[]> {
  return ((await ask(page, AgentIpcChannel.LIST_AGENTS)) as { data: AgentSettings[] }).data;
}

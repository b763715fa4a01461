import type { Page } from "puppeteer-core";
import { expect, it, onTestFinished } from "vitest";
import type { AgentSettings } from "../shared/agent/agent-settings.ts";
import { AgentIpcChannel } from "../shared/channels/agent.ts";
import { ModelServices } from "../src/main/services/agent/testing/model-services.ts";
import { ask } from "./support/ask.ts";
import { Person } from "./support/person.ts";
import { settleIn } from "./support/settled-in.ts";
import { startApplication } from "./support/start.ts";
import { until } from "./support/until.ts";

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

it("A person makes an agent of their own", async () => {
  const services = await ModelServices.start();
  onTestFinished(() => services.close());
  const ada = new Person(await startApplication({ environment: services.environment }).mainPage());
  await settleIn(ada);
  await ada.click("link", "Settings");
  await ada.click("link", "Assistant");
  await ada.find("link", /^Kestrune Assistant .*GPT-5\.5 \(can’t be reached now\)/);
  await ada.click("button", "New agent");
  await ada.fill("Name", "Mira");
  await ada.click("combobox", "Model");
  await ada.click("option", /^qwen3-8b/);
  await ada.click("radio", "Only some");
  // What was typed waits while one looks something up.
  await ada.click("link", "Models");
  await ada.click("link", "Assistant");
  await ada.click("button", "New agent");
  await ada.fill("Instructions", "Rhyme.");
  await ada.click("checkbox", "Schedules");
  await ada.click("button", "Create agent");
  await ada.read("“Mira” is saved.");
  const [, mira] = await listAgents(ada.page);
  expect(mira).toMatchObject({ name: "Mira", model: "local-server/qwen3-8b", instructions: "Rhyme." });
  expect(mira!.toolIds).toEqual(expect.arrayContaining(["vault.search.lexical", "scheduler.listTasks"]));
  expect(mira!.toolIds).not.toContain("vault.delete");

  await ada.click("link", /^Mira/);
  await ada.click("radio", "All");
  await ada.click("button", "Save");
  await ada.find("link", /^Mira .*All tools/);
  const question = { prompt: "What rhymes with owl?", modelId: "qwen3-8b", agentId: mira!.id };
  await ask(ada.page, AgentIpcChannel.STREAM_CHAT, question);
  await ada.click("link", /^Mira/);
  await ada.click("button", "Delete agent");
  await ada.click("button", "Delete agent");
  await until(async () => (await listAgents(ada.page)).length === 1);

  // What was said with it can go on with another one.
  await ada.click("link", "Ask");
  await ada.click("link", "What rhymes with owl?");
  await ada.read("The agent of this conversation was deleted.");
  await ada.click("textbox", "Message");
  await ada.type("And with heron?");
  await ada.press("Enter");
  await ada.click("button", "Go on there");
  await ada.find("heading", "What rhymes with owl? (continued)");
  await ada.press("Enter");
  await until(() => services.requests.some(({ sent }) => /rhymes with owl.*And with heron/.test(sent)));
});

async function listAgents(page: Page): Promise<AgentSettings[]> {
  return ((await ask(page, AgentIpcChannel.LIST_AGENTS)) as { data: AgentSettings[] }).data;
}

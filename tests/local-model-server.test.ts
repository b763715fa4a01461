/*
 * Checks how the application gets on with a model server on the same computer: its models are
 * listed until it is switched off, its address can be changed and is remembered, and a model with
 * a small context still answers from a long entry. Each test starts its own server and passes its
 * environment to the application. The first test speaks to the application through IPC channels
 * only, the second through the window, and the third does both.
 */
import { expect, it, onTestFinished } from "vitest";
import type { AgentSettings } from "../shared/agent/agent-settings.ts";
import { AgentIpcChannel } from "../shared/channels/agent.ts";
import { ModelCatalogIpcChannel } from "../shared/channels/model-catalog.ts";
import type { CatalogModel } from "../shared/models/catalog-model.ts";
import { ModelServices } from "../src/main/services/agent/testing/model-services.ts";
import { ask } from "./support/ask.ts";
import { importNotes } from "./support/import-notes.ts";
import { Person } from "./support/person.ts";
import { settleIn } from "./support/settled-in.ts";
import { startApplication } from "./support/start.ts";
import { until } from "./support/until.ts";

it("The models of a server on this computer can be picked, until the user switches it off", async () => {
  const services = await ModelServices.start();
  onTestFinished(() => services.close());
  // The server offers two models, but only qwen3-8b is expected back. toMatchObject compares
  // arrays as a whole, so the embedding model would make the check fail.
  services.localModels = [{ id: "qwen3-8b" }, { id: "nomic-embed-text" }];
  const page = await startApplication({ environment: services.environment }).mainPage();
  const read = async <Data>(channel: string, request?: object) =>
    ((await ask(page, channel, request)) as { data: Data }).data;
  const listIds = async () => {
    const models = await read<CatalogModel[]>(ModelCatalogIpcChannel.GET_CURATED, { userId: "somebody" });
    return models.map(({ providerModelId }) => providerModelId);
  };

  expect(await read(AgentIpcChannel.REFRESH_LOCAL_SERVER)).toMatchObject({
    success: true,
    reachable: true,
    modelIds: ["qwen3-8b"],
  });
  // The catalogue may take up the server's models a little later than the refresh answers, so it
  // is asked repeatedly.
  await until(async () => (await listIds()).includes("qwen3-8b"));

  expect(await read(AgentIpcChannel.SET_LOCAL_SERVER_CONFIG, { enabled: false })).toMatchObject({
    enabled: false,
    reachability: { reachable: false },
  });
  // No other model is available here, so the list becomes empty and doesn't merely lose this one.
  await until(async () => (await listIds()).length === 0);
  expect(await read(AgentIpcChannel.GET_LOCAL_SERVER_CONFIG)).toMatchObject({ enabled: false });
});

it("A model server is found at the address that the user gives, also after a restart", async () => {
  const services = await ModelServices.start();
  onTestFinished(() => services.close());
  // Written after the spread so that it replaces the working address of the service. Nothing is
  // expected to answer at port 9, so the first look at the settings finds no server.
  const environment = { ...services.environment, LOCAL_SERVER_BASE_URL: "http://127.0.0.1:9/v1" };
  const first = startApplication({ environment });
  const before = new Person(await first.mainPage());
  await settleIn(before);
  await before.click("link", "Settings");
  await before.click("link", "Models");
  await before.read("None answers at 127.0.0.1:9.");
  // An address on another computer is refused with a message, and the field can then be filled in
  // again.
  await before.fill("Address", "http://models.example/v1");
  await before.press("Enter");
  await before.read("Kestrune uses model servers on this computer only.");
  await before.fill("Address", services.baseUrls.local);
  await before.press("Enter");
  await before.read("with qwen3-8b.");
  first.process.kill("SIGKILL");
  await first.ended;

  // The environment still names the address where nothing answers. If the model is found all the
  // same, the address must come from what the user saved before the kill.
  const { userDataFolder } = first;
  const after = new Person(await startApplication({ environment, userDataFolder }).mainPage());
  await after.click("link", "Settings");
  await after.click("link", "Models");
  await after.read("with qwen3-8b.");
});

it("A small model answers from a long entry, also for an agent that may use some tools only", {
  timeout: 120_000,
}, async () => {
  // Plays a model that decides by what it has been sent so far. With no block id in sight it
  // searches for "mill", with one it reads that block, and once the sentence about the miller is
  // there it answers with the name found in it. So the right answer proves that this passage has
  // reached the model.
  const services = await ModelServices.start(({ sent }) => {
    const [, miller] = /The miller is (\w+)/.exec(sent) ?? [];
    if (miller) return { text: `It is ${miller}.` };
    // The last id in the request is the one from the latest result. \W+ skips the quotes, colons
    // and backslashes that may stand between the key and the number.
    const blockId = [...sent.matchAll(/blockId\W+(\d+)/g)].at(-1)?.[1];
    return blockId
      ? { calls: [{ name: "block_hydrate_content", input: { ids: [Number(blockId)] } }] }
      : { calls: [{ name: "vault_search_lexical", input: { query: "mill" } }] };
  });
  onTestFinished(() => services.close());
  services.localModels = [{ id: "qwen3-8b", max_context_length: 8192 }];
  const ada = new Person(await startApplication({ environment: services.environment }).mainPage());
  await settleIn(ada);
  const quiet = "The meadow lay still, and nobody came by. ";
  // The filler has 42 characters, so the name comes some 4,200 after the word that the search
  // finds, and another 21,000 follow it. The beginning of the entry alone wouldn't be enough for
  // an answer.
  const story = `The kestrel nests in the old mill. ${quiet.repeat(100)}The miller is Tomas. ${quiet.repeat(500)}`;
  await importNotes(ada, "birds", { "kestrel.md": story });
  await ada.click("link", "Settings");
  await ada.click("link", "Assistant");
  await ada.click("button", "New agent");
  await ada.fill("Name", "Mira");
  await ada.click("combobox", "Model");
  await ada.click("option", /^qwen3-8b/);
  await ada.click("radio", "Only some");
  await ada.click("button", "Create agent");
  await ada.read("“Mira” is saved.");
  // Relies on the order of the list: the assistant that was there already comes first, the new
  // agent second.
  const [assistant, mira] = ((await ask(ada.page, AgentIpcChannel.LIST_AGENTS)) as { data: AgentSettings[] })
    .data as [AgentSettings, AgentSettings];
  // Mira keeps her first 25 tools only and takes over the instructions of the assistant.
  const changes = { toolIds: mira.toolIds.slice(0, 25), instructions: assistant.instructions };
  await ask(ada.page, AgentIpcChannel.UPDATE_AGENT, { agentId: mira.id, changes });

  const prompt = "Who is the miller?";
  // Sent past the window, so the conversation then has to be looked up under "Ask", where the
  // question serves as its name.
  await ask(ada.page, AgentIpcChannel.STREAM_CHAT, { prompt, modelId: "qwen3-8b", agentId: mira.id });
  await ada.click("link", "Ask");
  await ada.click("link", prompt);
  await ada.read("It is Tomas.");
  await ada.click("button", "About this conversation");
  await ada.read("Read for the latest answer");
  const text = await ada.page.evaluate(() => document.body.textContent ?? "");
  // If the sentence isn't found, both counts are undefined, become 0 through the default of
  // toNumber, and fail the checks below. The commas have to go because Number("6,144") is NaN.
  const [, read, most] = /([\d,]+) of at most ([\d,]+) tokens/.exec(text) ?? [];
  const toNumber = (count = "") => Number(count.replaceAll(",", ""));
  // Three quarters of the 8192 tokens that the server gives as the model's context, which leaves
  // 2048.
  expect(toNumber(most)).toBe(6144);
  // The lower bound shows that a good part of the long entry was really read, the upper one that
  // it was cut to fit.
  expect(toNumber(read)).toBeGreaterThan(2000);
  expect(toNumber(read)).toBeLessThanOrEqual(6144);
});

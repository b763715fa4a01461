/*
 * Checks which service gets to read what a person writes to the Telegram bot, after choices made
 * in the chat or in Settings and across new conversations, vaults and restarts. The start function
 * sets up the application with local servers for the models and the bot, and returns the steps
 * that the tests combine. These share one application and one person, which a restart replaces.
 * They have to run one after another, since they look at the latest message.
 */
import { expect, it, onTestFinished } from "vitest";
import { AgentIpcChannel } from "../shared/channels/agent.ts";
import { SettingsLegacyIpcChannel } from "../shared/channels/settings-legacy.ts";
import { BUILT_IN_MODEL_ID } from "../shared/models/static-models.ts";
import { DEFAULT_AGENT_ID } from "../src/main/services/agent/agents/agent-configuration.ts";
import { ModelServices } from "../src/main/services/agent/testing/model-services.ts";
import { BotApiServer } from "../src/main/services/terminal/testing/bot-api-server.ts";
import { ask } from "./support/ask.ts";
import { linkBot } from "./support/link-bot.ts";
import { openSecureStorage } from "./support/open-secure-storage.ts";
import { Person } from "./support/person.ts";
import { settleIn } from "./support/settled-in.ts";
import { startApplication } from "./support/start.ts";

const ADA = 7;
const PATIENCE = { timeout: 15_000 };

/** A person with a key for OpenAI, a model on this computer and a bot. */
async function start() {
  // The reply names its service and begins the same way for each, which is how an answer is told
  // from the bot's other messages.
  const services = await ModelServices.start(({ service }) => ({ text: `So says ${service}.` }));
  onTestFinished(() => services.close());
  const telegram = await BotApiServer.start();
  onTestFinished(() => telegram.close());
  const environment = { ...services.environment, KESTRUNE_E2E_BOT_API: telegram.apiRoot };
  // Both can be reassigned because a restart replaces them; the steps below then work with the new
  // ones.
  let application = startApplication({ environment });
  let ada = new Person(await application.mainPage());
  await settleIn(ada);
  // Comes before the key is stored, and again after a restart.
  await openSecureStorage(ada.page);
  const token = { userInitiated: true, service: "openai", token: "sk-of-ada" };
  await ask(ada.page, SettingsLegacyIpcChannel.SET_TOKEN, token);
  const openConnections = async () => {
    await ada.click("link", "Settings");
    await ada.click("link", "Connections");
  };
  await openConnections();
  await ada.click("button", "Set up the Telegram bot");
  await linkBot(ada, telegram, ADA);
  // Looks at the latest message only and asks again for up to 15 seconds.
  const hear = (text: string | RegExp) =>
    expect.poll(() => telegram.messages.at(-1)?.text, PATIENCE).toMatch(text);
  return {
    /** Whom a message reaches. */
    write: async (text: string) => {
      telegram.write(ADA, text);
      await hear(/^So says/);
      // Without this the next call would find the old answer at once and return before its own
      // request was made.
      telegram.messages.length = 0;
      // Requests are picked by the text, so each message needs words of its own. Several requests
      // to one service count once, while a second service would show up in the result.
      const asked = services.requests.filter(({ sent }) => sent.includes(text));
      return [...new Set(asked.map(({ service }) => service))];
    },
    // The label of the button is also what the confirmation must contain. That comes as an edit of
    // the menu and not as a new message, so it is read from the recorded edits.
    choose: async (model: string) => {
      telegram.write(ADA, "/model");
      await hear("Select a model:");
      telegram.press(ADA, model);
      await expect.poll(() => telegram.callsOf("editMessageText").at(-1)?.text, PATIENCE).toContain(model);
    },
    /** For the assistant, in Settings. */
    chooseDefault: (model: string) =>
      ask(ada.page, AgentIpcChannel.UPDATE_AGENT, { agentId: DEFAULT_AGENT_ID, changes: { model } }),
    /** Above the field in which the conversation would go on. */
    readInWindow: async (title: string, text: string) => {
      await ada.click("link", "Ask");
      await ada.click("link", new RegExp(`^${title}`));
      await ada.read(text);
    },
    deleteConversation: async () => {
      const { data } = (await ask(ada.page, AgentIpcChannel.LIST_THREADS, {})) as {
        readonly data: { readonly threads: readonly { readonly id: string }[] };
      };
      // Makes sure that the conversation with the bot is the only one, so that deleting everything
      // listed removes just that. The next message then starts a new one.
      expect(data.threads).toHaveLength(1);
      await ask(ada.page, AgentIpcChannel.DELETE_THREADS, { threadIds: data.threads.map(({ id }) => id) });
    },
    openVault: async (name: string) => {
      await ada.click("button", /^Vault: /);
      await ada.click("menuitem", "New vault");
      await ada.fill("Name", name);
      await ada.click("button", "Create vault");
      // The button bears the name of the open vault, so this waits until the new one is in use.
      await ada.find("button", `Vault: ${name}`);
    },
    restart: async () => {
      application.process.kill("SIGTERM");
      // The old process must have ended before another one opens the same data folder.
      await application.ended;
      application = startApplication({ environment, userDataFolder: application.userDataFolder });
      ada = new Person(await application.mainPage());
      await openSecureStorage(ada.page);
      await openConnections();
      // The bot is started by hand, and messages are written only once it is connected.
      await ada.click("button", "Start the Telegram bot");
      await ada.read("Connected to Telegram");
    },
  };
}

it("Whoever has chosen a model on this computer on Telegram is answered by no service", {
  timeout: 120_000,
}, async () => {
  const { choose, chooseDefault, deleteConversation, openVault, restart, write } = await start();
  expect(await write("Hello")).toEqual(["openai"]);
  await choose("qwen3-8b (local-server)");
  // The choice must outlast the conversation in which it was made. Below, it also has to hold in a
  // new vault and after a restart.
  await deleteConversation();
  expect(await write("Where is my will?")).toEqual(["local"]);
  await openVault("Letters");
  expect(await write("Where is my diary?")).toEqual(["local"]);
  await restart();
  await deleteConversation();
  expect(await write("Where are my letters?")).toEqual(["local"]);

  // Now the other way round: the default is local, and OpenAI is chosen on Telegram only. That
  // holds for this conversation but does not follow into the next vault, where the default
  // answers.
  await chooseDefault("local-server/qwen3-8b");
  await choose("GPT-5.5 (openai)");
  expect(await write("How is the weather?")).toEqual(["openai"]);
  await openVault("Diaries");
  expect(await write("Where is my ring?")).toEqual(["local"]);
});

it("Whoever gives the assistant a model on this computer is answered by that, also on Telegram", {
  timeout: 120_000,
}, async () => {
  const { chooseDefault, readInWindow, write } = await start();
  expect(await write("Hello")).toEqual(["openai"]);
  await chooseDefault("local-server/qwen3-8b");
  // The conversation that OpenAI answered before must already show the new model, without a
  // further message.
  await readInWindow("Hello", "Stays on this computer");
  expect(await write("Where is my will?")).toEqual(["local"]);
  // The built-in model is reached through the local service too, so the expected answer stays the
  // same.
  await chooseDefault(BUILT_IN_MODEL_ID);
  expect(await write("Where is my diary?")).toEqual(["local"]);
});

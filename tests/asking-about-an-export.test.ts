import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it, onTestFinished } from "vitest";
import { AgentIpcChannel } from "../shared/channels/agent.ts";
import { tempFolder } from "../src/main/libs/testing/temp-folder.ts";
import type { ModelReply } from "../src/main/services/agent/testing/model-reply.ts";
import { ModelServices } from "../src/main/services/agent/testing/model-services.ts";
import { ask } from "./support/ask.ts";
import { beginChatGptImport } from "./support/begin-import.ts";
import { writeChatGptExport } from "./support/chatgpt-export.ts";
import { openSecureStorage } from "./support/open-secure-storage.ts";
import { Person } from "./support/person.ts";
import { settleIn } from "./support/settled-in.ts";
import { startApplication } from "./support/start.ts";
import { writeChatModel } from "./support/tiny-models/write-chat-model.ts";

/** Longer than a question that has just come ignores clicks. */
const SETTLED_MS = 700;

const QUESTION = "Why does my loaf sink?";
const SEARCH = { query: "sourdough" };
const REFUSED = "Ada bakes badly";
const ALLOWED = "Ada bakes with a starter";
const factOf = (content: string) => ({ category: "preference", content, confidence: 1 });
const ANSWER = "The dough has risen for too long [S1].";

it("A provider on the internet searches an export, asks twice and answers with its source", {
  timeout: 120_000,
}, async () => {
  const replies: ModelReply[] = [
    { calls: [{ name: "vault_search_lexical", input: SEARCH }] },
    { calls: [{ name: "memory_remember", input: factOf(REFUSED) }] },
    { calls: [{ name: "memory_remember", input: factOf(ALLOWED) }] },
    { text: ANSWER },
  ];
  const services = await ModelServices.start();
  onTestFinished(() => services.close());
  services.localModels = [];
  const ada = await begin(services.environment);
  await openSecureStorage(ada.page);
  await ada.click("link", "Ask");
  await ada.click("button", "Add key for Anthropic");
  await ada.fill("Your key for Anthropic", "sk-ant-of-ada");
  await ada.press("Enter");
  await ada.read("Goes to Anthropic");
  services.reply = () => replies.shift()!;
  await Promise.all([ada.read("Texts go to Anthropic"), askAndDecide(ada)]);
  const { service, sent } = services.requests.at(-1)!;
  expect(service).toBe("anthropic");
  expect(sent).toContain("She knows it already");
});

it("A model inside the application searches an export, asks twice and answers with its source", {
  timeout: 240_000,
}, async () => {
  const folder = tempFolder();
  const model = join(folder, "gemma-4-e2b-it.gguf");
  const dialogs = join(folder, "dialogs.json");
  const call = (name: string, input: object) => {
    const fields = Object.entries(input).map(
      ([field, value]) => `${field}:${typeof value === "string" ? `<|"|>${value}<|"|>` : value}`,
    );
    return `<|tool_call>call:${name}{${fields.join(",")}}<tool_call|>`;
  };
  writeChatModel(model, {
    replies: [
      { text: "Hello." },
      { cue: "loaf sink", text: call("vault_search_lexical", SEARCH) },
      { cue: "citeWith", text: call("memory_remember", factOf(REFUSED)) },
      { cue: "approval rejected", text: call("memory_remember", factOf(ALLOWED)) },
      { cue: "recordId", text: ANSWER },
    ],
  });
  writeFileSync(dialogs, JSON.stringify({ "Select Gemma 4 GGUF Model": [model] }));
  const ada = await begin({ KESTRUNE_E2E_DIALOGS: dialogs, LOCAL_LLAMA_THREADS: "1" });
  await ada.click("link", "Settings");
  await ada.click("link", "Models");
  await ada.click("switch", "Chat with Gemma 4 inside Kestrune");
  await ada.click("button", "Choose file for Gemma 4");
  await ada.find("switch", "Gemma 4 E2B");
  // With all its tools explained, a question is longer than what the model takes: each letter counts as a word for it.
  const toolIds = ["vault.search.lexical", "memory.remember"];
  const baker = { name: "Baker", model: "local-gemma/gemma-4-e2b-it", instructions: "Be brief.", toolIds };
  expect(await ask(ada.page, AgentIpcChannel.CREATE_AGENT, baker)).toMatchObject({ data: { toolIds } });
  await ada.click("link", "Ask");
  await ada.click("combobox", /^Who answers/);
  await ada.click("option", /^Baker/);
  await ada.read("Stays on this computer");
  await askAndDecide(ada);
});

/** Somebody who has imported a few conversations. */
async function begin(environment: NodeJS.ProcessEnv): Promise<Person> {
  const ada = new Person(await startApplication({ environment }).mainPage());
  await settleIn(ada);
  const folder = join(tempFolder(), "export");
  writeChatGptExport(folder);
  await beginChatGptImport(ada);
  await ada.drop(folder);
  await ada.click("button", "Import");
  await ada.read("Added");
  return ada;
}

async function askAndDecide(ada: Person): Promise<void> {
  await ada.click("textbox", "Message");
  await ada.type(QUESTION);
  await ada.press("Enter");
  await hear(ada, REFUSED);
  await new Promise((resolve) => setTimeout(resolve, SETTLED_MS));
  await ada.click("button", "Refuse");
  await ada.fill("What should be different?", "She knows it already");
  await ada.click("button", "Refuse");
  await ada.read("you refused it");
  await hear(ada, ALLOWED);
  await new Promise((resolve) => setTimeout(resolve, SETTLED_MS));
  await ada.click("button", "Allow");
  await hear(ada, "The dough has risen for too long");
  await ada.click("button", /^Source 1: /);
  await ada.read("My sourdough rises and then collapses");
}

/** Waits for what a model says, which takes its time on a busy computer. */
const hear = (ada: Person, text: string): Promise<unknown> =>
  ada.page.waitForFunction((said) => document.body.textContent.includes(said), { timeout: 60_000 }, text);

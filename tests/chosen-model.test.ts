/*
 * Checks that a question goes to the model that was chosen and to no other, even while that model
 * is away. The test takes the local model off the scripted server and puts it back, and reads from
 * the recorded requests who was asked. After that it chooses a model that the local server lists
 * but that runs elsewhere, and follows where the window says the texts go.
 */
import { expect, it, onTestFinished } from "vitest";
import { SettingsLegacyIpcChannel } from "../shared/channels/settings-legacy.ts";
import { ModelServices } from "../src/main/services/agent/testing/model-services.ts";
import { ask } from "./support/ask.ts";
import { openSecureStorage } from "./support/open-secure-storage.ts";
import { Person } from "./support/person.ts";
import { settleIn } from "./support/settled-in.ts";
import { startApplication } from "./support/start.ts";

it("Nobody answers in place of the model chosen last, and it does as soon as its server is there again", {
  timeout: 120_000,
}, async () => {
  // Each answer names its model, so the window shows who gave it.
  const services = await ModelServices.start(({ modelId }) => ({ text: `So says ${modelId}.` }));
  onTestFinished(() => services.close());
  services.localModels = [{ id: "qwen3-8b" }];
  const ada = new Person(await startApplication({ environment: services.environment }).mainPage());
  await settleIn(ada);
  await openSecureStorage(ada.page);
  const token = { userInitiated: true, service: "openai", token: "sk-of-ada" };
  // With this key a second model could answer at once, and the local one can be missed without
  // leaving nobody to ask.
  await ask(ada.page, SettingsLegacyIpcChannel.SET_TOKEN, token);
  const say = async (text: string) => {
    await ada.click("textbox", "Message");
    await ada.type(text);
    await ada.press("Enter");
  };
  await ada.click("link", "Ask");
  await ada.read("Goes to OpenAI");
  await ada.click("combobox", "Model");
  await ada.click("option", /^qwen3-8b/);
  await ada.read("Stays on this computer");

  // Leaving the page and coming back lets it meet the changed list of models.
  services.localModels = [];
  await ada.click("link", "Home");
  await ada.click("link", "Ask");
  await ada.read(
    "The model that you chose last can’t be reached now. Start its server, or choose another one.",
  );
  // Enter must not send anything yet. The text stays in the field until the model is back, and the
  // Enter further down sends it.
  await say("Where is my will?");
  // The remote host marks the helper as a model that the local server merely passes on, so it must
  // not be shown as staying on this computer.
  services.localModels = [{ id: "qwen3-8b" }, { id: "helper:latest", remote_host: "https://ollama.com:443" }];
  await ada.read("Stays on this computer");
  await ada.press("Enter");
  await ada.read("So says qwen3-8b.");
  const asked = services.requests.filter(({ sent }) => sent.includes("Where is my will?"));
  // The set folds repeated requests into one name. It also fails when nothing was asked, as it
  // would then be empty.
  expect(new Set(asked.map(({ service }) => service))).toEqual(new Set(["local"]));

  await ada.click("combobox", "Model");
  await ada.click("option", /^helper:latest/);
  await ada.read("Ollama’s cloud gets what was said so far.");
  await ada.click("button", "Cancel");
  // A new conversation has nothing said so far to hand over, so the same choice now goes through
  // without the question.
  await ada.click("link", "New");
  await ada.click("combobox", "Model");
  await ada.click("option", /^helper:latest/);
  await ada.read("Goes to Ollama’s cloud");
  await say("How is the weather?");
  // Both are awaited at once, so that neither can come and go while the other is still waited for.
  await Promise.all([ada.read("Texts go to Ollama’s cloud"), ada.read("So says helper:latest.")]);

  await ada.click("link", "Settings");
  await ada.click("link", "Models");
  await ada.read("What you ask helper:latest goes to Ollama’s cloud.");
});

import { once } from "node:events";
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it, onTestFinished } from "vitest";
import { ActionRegistryIpcChannel } from "../shared/channels/actions.ts";
import { SettingsLegacyIpcChannel } from "../shared/channels/settings-legacy.ts";
import { writeFiles } from "../src/main/features/import-v2/framework/testing/write-files.ts";
import { tempFolder } from "../src/main/libs/testing/temp-folder.ts";
import { ModelServices } from "../src/main/services/agent/testing/model-services.ts";
import { ask } from "./support/ask.ts";
import { beginImport } from "./support/begin-import.ts";
import { openSecureStorage } from "./support/open-secure-storage.ts";
import { Person } from "./support/person.ts";
import { settleIn } from "./support/settled-in.ts";
import { startApplication } from "./support/start.ts";
import { writeChatModel } from "./support/tiny-models/write-chat-model.ts";
import { until } from "./support/until.ts";

it("A person has an entry summed up on this computer, and translated by a service once that is allowed", {
  timeout: 120_000,
}, async () => {
  const services = await ModelServices.start(() => ({ text: "The keeper counts ships." }));
  // Runs after a failure too. A retry repeats the whole body, with services and a folder of its
  // own.
  onTestFinished(() => services.close());
  const folder = tempFolder();
  const dialogs = join(folder, "dialogs.json");
  const path = join(folder, "tiny.gguf");
  // Maps a dialog's title to the paths it yields, so that no native file dialog has to be
  // operated. The same path must appear on the page once the model is chosen.
  writeFileSync(dialogs, JSON.stringify({ "Select Utility GGUF Model": [path] }));
  writeChatModel(path, { family: "qwen3", replies: [{ text: "Ships are counted." }] });
  const environment = { ...services.environment, KESTRUNE_E2E_DIALOGS: dialogs, LOCAL_LLAMA_THREADS: "1" };
  const ada = new Person(await startApplication({ environment }).mainPage());
  await settleIn(ada);
  writeFiles(folder, { "Notes/keeper.md": "Der Wärter zählt Schiffe." });
  await beginImport(ada, "markdown");
  await ada.drop(join(folder, "Notes"));
  await ada.click("button", "Import");
  await ada.read("Added");
  // Expects the entries to be on screen, with one whose name starts with "keeper". Every stage
  // that calls it has to return there first.
  const open = async () => {
    await ada.click("treeitem", /^keeper/, "right");
    await ada.click("menuitem", "Sum up or translate");
  };

  await ada.click("link", "Browse");
  await open();
  await ada.read(
    "The model that answers you can’t write these texts. They need a model file in Kestrune, or a service.",
  );
  await ada.click("button", "Choose a model");
  await ada.click("button", "Vault: My Vault");
  await ada.click("menuitem", "New vault");
  await ada.fill("Name", "Letters");
  await ada.click("button", "Create vault");
  await ada.find("heading", "Letters");
  await ada.press("Alt+ArrowLeft");
  await ada.click("link", "Back to the entries");
  await ada.find("heading", "Browse");
  // The detour through another vault must drop the pending request: coming back to the entries may
  // not reopen the dialog for an entry of the vault that was left.
  expect(await ada.examine("dialog", /^Sum up/)).toBeUndefined();
  await ada.click("button", "Vault: Letters");
  await ada.click("menuitemradio", "My Vault");
  await open();
  await ada.click("button", "Choose a model");
  // Enter goes to whatever has the focus, so pressing it earlier could miss the button.
  await until(async () => (await ada.examine("button", "Choose file for small tasks"))?.focused);
  await ada.press("Enter");
  await ada.read(path);
  await ada.click("link", "Back to the entries");
  await ada.read("Nothing leaves this computer");
  await ada.click("button", "Sum up");
  await ada.read("Ships are counted.");
  await ada.click("button", "Keep");
  await ada.find("button", "Kept");
  await ada.click("button", "Close");
  await ada.find("treeitem", /^Ships are counted/);

  await openSecureStorage(ada.page);
  const token = { userInitiated: true, service: "openai", token: "sk-of-ada" };
  await ask(ada.page, SettingsLegacyIpcChannel.SET_TOKEN, token);
  await open();
  await ada.click("radio", "Translation into English");
  await ada.click("combobox", "Written by");
  await ada.click("option", /GPT-5\.4 Mini/i);
  await ada.read("will be sent to OpenAI. Estimated cost: under $0.01");
  // Has to come before the click on "Translate": it shows that neither the local summary nor the
  // cost estimate sent the note's text. Requests without the word "Wärter" don't count here.
  expect(services.requests.filter(({ sent }) => sent.includes("Wärter"))).toEqual([]);
  await ada.click("button", "Translate");
  await ada.read("The keeper counts ships.");
  await ada.click("button", "Close");
  await ada.find("treeitem", /^The keeper counts ships/);

  await open();
  await ada.click("radio", "Translation into English");
  // Withdrawing brings the notice back within the open dialog, and the next "Translate" grants the
  // permission anew.
  await ada.click("button", "Don’t allow this any more");
  await ada.read("By going on you allow that");
  await ada.click("button", "Translate");
  await ada.read("The keeper counts ships.");
  await ada.click("button", "Close");

  // From here on a request stays unanswered until the caller hangs up. With an immediate answer
  // the task could end before its "Stop" button is found.
  services.reply = async ({ hungUp }) => {
    await once(hungUp, "abort");
    return { text: "Nobody hears that." };
  };
  const work = { actionId: "augment.translate", input: { blockIds: [1] } };
  await ask(ada.page, ActionRegistryIpcChannel.INVOKE, work);
  await ada.click("link", "Activity");
  await ada.click("radio", "Tasks");
  await ada.click("button", "Stop “Translating entries”");
  await until(async () => !(await ada.examine("button", "Stop “Translating entries”")));

  await ada.click("link", /^Derived texts/);
  await ada.find("heading", "Derived texts");
  expect(await ada.examine("button", "Derived texts")).toBeUndefined();
  await ada.click("link", "Sources");
  await ada.find("heading", "Sources");
  expect(await ada.examine("button", "The assistant may read “Derived texts”")).toMatchObject({
    disabled: true,
  });

  await ada.page.evaluate(() => {
    window.location.hash = "#/settings/assistant";
  });
  await ada.read("Services that may read entries");
  await ada.click("button", "Have GPT-5.4 mini ask again: Translate entries");
  // The pattern leaves out the task's name, so this passes only when no such button is left for
  // this model, whatever the task.
  await until(async () => !(await ada.examine("button", /^Have GPT-5\.4 mini ask again/)));
});

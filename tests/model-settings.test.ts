import { globSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it, onTestFinished } from "vitest";
import { tempFolder } from "../src/main/libs/testing/temp-folder.ts";
import { ModelServices } from "../src/main/services/agent/testing/model-services.ts";
import { openSecureStorage } from "./support/open-secure-storage.ts";
import { Person } from "./support/person.ts";
import { settleIn } from "./support/settled-in.ts";
import { startApplication } from "./support/start.ts";
import { writeChatModel } from "./support/tiny-models/write-chat-model.ts";

/**
 * Both keys contain "sk-marked", so one search at the end finds either of them.
 */
const KEY = "sk-marked-5d1c7e90";
const WRONG_KEY = "sk-marked-wrong-2b8f";

it("A person sets up their models", { timeout: 120_000 }, async () => {
  const services = await ModelServices.start();
  onTestFinished(() => services.close());
  services.wrongKeys.add(WRONG_KEY);
  const folder = tempFolder();
  const dialogs = join(folder, "dialogs.json");
  // Nothing is at the path for dialogs yet. It is written before the first choice of a file and
  // again before the second, so the answers change while the application runs.
  const environment = { ...services.environment, KESTRUNE_E2E_DIALOGS: dialogs, LOCAL_LLAMA_THREADS: "1" };
  const first = startApplication({ environment });
  let ada = new Person(await first.mainPage());
  await settleIn(ada);
  await openSecureStorage(ada.page);
  await ada.click("link", "Settings");
  await ada.click("link", "Models");
  await ada.read("with qwen3-8b");

  await ada.click("button", "Add key for OpenAI");
  await ada.fill("Your key for OpenAI", WRONG_KEY);
  await ada.press("Enter");
  await ada.read("OpenAI doesn’t accept the key");
  // This key is not among the wrong ones, so the outcome now depends on the reply. It has to be
  // set before Enter sends the key off.
  services.reply = () => ({ refusal: "empty-account" });
  await ada.fill("Your key for OpenAI", KEY);
  await ada.press("Enter");
  await ada.read("but your account there is used up");
  services.reply = () => ({ text: "Yes." });
  await ada.click("button", "Test the key for OpenAI");
  await ada.read("OpenAI accepts this key.");

  await ada.read("$5 in, $30 out");
  await ada.click("switch", "GPT-5.4 mini");
  // This switch and the one before it are flipped once and have to be off after the restart.
  // GPT-5.5 is left alone and has to stay on.
  await ada.click("switch", "qwen3-8b");
  await ada.click("button", "Add model");
  await ada.click("combobox", "Where it runs");
  await ada.click("option", "OpenAI");
  await ada.fill("Id", "gpt-of-tomorrow");
  await ada.click("button", "Add model");
  await ada.find("switch", "gpt-of-tomorrow");

  const small = join(folder, "small.gguf");
  const gemma = join(folder, "gemma-4-e2b-it.gguf");
  writeChatModel(small, { family: "qwen3", replies: [{ text: "Hello." }] });
  writeChatModel(gemma, { family: "gemma4", replies: [{ text: "Hello." }] });
  // Both dialogs answer with the Gemma file, so the choice for small tasks is turned down first.
  // The next write changes the answer of that one dialog only.
  writeFileSync(
    dialogs,
    JSON.stringify({ "Select Utility GGUF Model": [gemma], "Select Gemma 4 GGUF Model": [gemma] }),
  );
  await ada.click("switch", "Small tasks inside Kestrune");
  await ada.click("button", "Choose file for small tasks");
  await ada.read("Gemma 4 is too large for small tasks");
  writeFileSync(
    dialogs,
    JSON.stringify({ "Select Utility GGUF Model": [small], "Select Gemma 4 GGUF Model": [gemma] }),
  );
  await ada.click("button", "Choose file for small tasks");
  await ada.read(small);
  await ada.click("switch", "Chat with Gemma 4 inside Kestrune");
  await ada.click("button", "Choose file for Gemma 4");
  await ada.find("switch", "Gemma 4 E2B");

  await ada.page.close({ runBeforeUnload: true });
  // The second start uses the same folder, so the first has to have ended, and with code 0.
  expect(await first.ended, first.output).toBe(0);
  const { userDataFolder } = first;
  ada = new Person(await startApplication({ userDataFolder, environment }).mainPage());
  await ada.click("link", "Settings");
  await ada.click("link", "Models");
  await ada.find("switch", "Gemma 4 E2B");
  expect(await ada.examine("switch", "GPT-5.5")).toMatchObject({ checked: true });
  expect(await ada.examine("switch", "GPT-5.4 mini")).toMatchObject({ checked: false });
  expect(await ada.examine("switch", "qwen3-8b")).toMatchObject({ checked: false });
  await ada.find("switch", "gpt-of-tomorrow");

  await ada.click("switch", "Model server");
  await ada.read("Kestrune doesn’t look for one");
  await ada.click("switch", "Chat with Gemma 4 inside Kestrune");
  await ada.click("button", "More about the key for OpenAI");
  await ada.click("menuitem", "Delete");
  await ada.click("button", "Delete key");
  await ada.read("There are none yet.");

  const files = globSync(join(userDataFolder, "{config,vaults-data}/**/*.{db,db-wal,log,json}"));
  // Without this count, a pattern that matches nothing would let the search below pass on an empty
  // list.
  expect(files.length).toBeGreaterThan(8);
  expect(files.filter((file) => readFileSync(file).includes("sk-marked"))).toEqual([]);
});

/*
 * Drives the running application through its search in one long scenario, from a first query by
 * word to a second start that still knows the last query. Three notes are imported, feature flags
 * are switched on by IPC request, and the searches themselves go through keyboard and accessible
 * roles. The steps build on each other: a search by meaning needs the notes embedded, and the
 * second start needs the user data folder that the first one left behind.
 */
import { join } from "node:path";
import { expect, it, onTestFinished } from "vitest";
import { EmbeddingIpcChannel } from "../shared/channels/embeddings.ts";
import { SettingsIpcChannel } from "../shared/channels/settings.ts";
import { VaultIpcChannel } from "../shared/channels/vault.ts";
import { writeFiles } from "../src/main/features/import-v2/framework/testing/write-files.ts";
import { tempFolder } from "../src/main/libs/testing/temp-folder.ts";
import { Application } from "./support/application.ts";
import { ask } from "./support/ask.ts";
import { beginImport } from "./support/begin-import.ts";
import { Person } from "./support/person.ts";
import { settleIn } from "./support/settled-in.ts";
import { writeEmbeddingModel } from "./support/tiny-models/write-embedding-model.ts";
import { until } from "./support/until.ts";

/**
 * The first two notes share the keeper and the ships, while the bread shares nothing with them and
 * serves as the counterexample. The word “ledger” stands only in the second paragraph of
 * keeper.md.
 */
const NOTES = {
  "Notes/keeper.md": "The keeper counted ships the way others count sheep.\n\nHe kept a ledger.",
  "Notes/guard.md": "A keeper counts ships.",
  "Notes/bread.md": "My dough rises in a warm bowl.",
};

it("A person searches by word and by meaning, goes on from what is found, and finds the search again", {
  timeout: 120_000,
}, async () => {
  const folder = tempFolder();
  const modelPath = join(folder, "tiny.gguf");
  writeEmbeddingModel(modelPath);
  writeFiles(folder, NOTES);
  // Named here so that both starts open the same vault, flags and search history.
  const userDataFolder = join(folder, "user-data");
  const start = async () => {
    const options = { userDataFolder, environment: { LOCAL_LLAMA_MODEL_PATH: modelPath } };
    const application = new Application(options);
    // Registered at each start, so a failed expectation leaves no application running.
    onTestFinished(() => application.stop());
    return { application, ada: new Person(await application.mainPage()) };
  };
  const { application, ada } = await start();
  await settleIn(ada);
  await beginImport(ada, "markdown");
  await ada.drop(join(folder, "Notes"));
  await ada.click("button", "Import");
  await ada.read("Added");
  const request = async <Data>(channel: string, payload?: object) =>
    ((await ask(ada.page, channel, payload)) as { readonly data: Data }).data;
  const { vault } = await request<{ vault: { id: string } }>(VaultIpcChannel.GET_ACTIVE_VAULT);
  const { userId } = await ada.page.evaluate(() => window.kestrune.initialFlags());
  const switchOn = (flag: string) =>
    request(SettingsIpcChannel.SET_FEATURE_FLAG, { userId, flag, value: true });

  // With only this flag on, nothing is embedded yet, so the result has to come by word and the
  // screen has to say why.
  await switchOn("embedding-enabled");
  await ada.press("Control+Shift+F");
  await ada.find("combobox", "Search everything");
  await ada.type("ledger");
  await ada.read("He kept a ledger.");
  await ada.click("button", "Found by word alone");
  await ada.read("Nothing in this vault is ready to be searched by meaning yet.");
  await ada.press("Escape");

  await switchOn("local-embedding-enabled");
  const countEmbedded = async () =>
    (await request<{ totalItems: number }>(EmbeddingIpcChannel.GET_STATS, { vaultId: vault.id })).totalItems;
  // Embedding goes on in the background. The wait ends at 3 + 1 = 4 items, one more than there are
  // notes.
  await until(async () => (await countEmbedded()) >= Object.keys(NOTES).length + 1, 30_000);
  await until(async () => !(await ada.examine("button", "Found by word alone")));
  // Control+A selects what still stands in the field, so that typing replaces it.
  await ada.press("Control+Shift+F", "Control+A");
  // No text holds any of these words.
  await ada.type("keepership countings");
  await ada.find("option", /The keeper counted ships.*Close in meaning/);
  // Absence is checked only after a result was found, because a list that is still empty would
  // pass too.
  expect(await ada.examine("option", /dough/)).toBeUndefined();

  await ada.click("option", /The keeper counted ships/, "right");
  await ada.click("menuitem", "Find similar");
  await ada.read("Similar to “keeper”");
  await ada.find("option", /A keeper counts ships/);
  // These words stand only in the passage from which the search set out, so they would show if it
  // were listed as similar to itself.
  expect(await ada.examine("option", /the way others/)).toBeUndefined();
  await ada.page.goBack();
  await ada.find("option", /The keeper counted ships/);
  await ada.press("Control+Shift+F", "ArrowDown", "Enter");
  await ada.find("button", "Find in this document");
  expect(application.readErrors()).toBe("");
  // The first application must have ended before another one opens the same folder.
  await application.stop();

  const later = await start();
  await later.ada.press("Control+Shift+F");
  // The model is read anew.
  await until(() => later.ada.examine("option", /The keeper counted ships/), 60_000);
  // An emptied field brings up the past queries, where each can be forgotten.
  await later.ada.press("Control+Shift+F", "Control+A", "Delete");
  await later.ada.click("button", "Forget “keepership countings”");
  await until(async () => !(await later.ada.examine("button", "keepership countings")));
});

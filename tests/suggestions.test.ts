/*
 * Checks that a model on the same computer can suggest a title, a summary and labels for chosen
 * notes. The test writes a tiny model file with fixed replies, which makes every suggestion known
 * beforehand. It asks first without a model, chooses one and returns, then asks for two notes
 * together and at last for one note that gets a useless reply.
 */
import { join } from "node:path";
import { expect, it } from "vitest";
import { FilesystemIpcChannel } from "../shared/channels/filesystem.ts";
import { writeFiles } from "../src/main/features/import-v2/framework/testing/write-files.ts";
import { tempFolder } from "../src/main/libs/testing/temp-folder.ts";
import { ask } from "./support/ask.ts";
import { beginImport } from "./support/begin-import.ts";
import { Person } from "./support/person.ts";
import { settleIn } from "./support/settled-in.ts";
import { startApplication } from "./support/start.ts";
import { writeChatModel } from "./support/tiny-models/write-chat-model.ts";

/**
 * Serves both as the model's reply and as what the window must show, so the two can't drift apart.
 */
const SUGGESTION = {
  title: "A keeper counts ships",
  summary: "He keeps a ledger of them.",
  labels: ["sea", "work"],
  kind: "story",
};

it("A model on this computer suggests a title for chosen entries, once there is one", async () => {
  const application = startApplication({ environment: { LOCAL_LLAMA_THREADS: "1" } });
  const ada = new Person(await application.mainPage());
  await settleIn(ada);
  const folder = tempFolder();
  const modelPath = join(folder, "tiny.gguf");
  // The cue “ledger” stands only in keeper.md. A request with that note gets the JSON; one with
  // bread.md alone gets the plain sentence, which can't be read as a suggestion.
  writeChatModel(modelPath, {
    family: "qwen3",
    replies: [{ text: "I have no idea." }, { cue: "ledger", text: JSON.stringify(SUGGESTION) }],
  });
  writeFiles(folder, {
    "Notes/keeper.md": "The keeper counted ships.\n\nHe kept a ledger.",
    "Notes/bread.md": "My dough rises in a warm bowl.",
  });
  await beginImport(ada, "markdown");
  await ada.drop(join(folder, "Notes"));
  await ada.click("button", "Import");
  await ada.read("Added");

  await ada.click("link", "Browse");
  await ada.click("treeitem", /keeper/);
  await ada.click("treeitem", /keeper/, "right");
  await ada.click("menuitem", "Suggest a title and labels");
  await ada.read("No model is ready for this yet");
  await ada.click("button", "Choose a model");
  await ada.click("switch", "Small tasks inside Kestrune");
  const { userId } = await ada.page.evaluate(() => window.kestrune.initialFlags());
  // The path goes to the main part directly, without a dialog for choosing the file.
  const choice = { userId, path: modelPath };
  expect(await ask(ada.page, FilesystemIpcChannel.VALIDATE_AND_SAVE_UTILITY_MODEL, choice)).toMatchObject({
    ok: true,
  });
  // Nobody asks again after the return: the suggestion that lacked a model has to appear by
  // itself.
  await ada.click("link", "Back to the entries");
  await ada.read(SUGGESTION.summary);
  await ada.read("story");
  await ada.click("button", "Close");

  await ada.click("radio", "Table");
  await ada.click("row", /bread/);
  // Extends the choice from the bread note to its neighbour. Both notes then go into one request,
  // which contains the cue.
  await ada.press("Shift+ArrowDown");
  await ada.press("Control+K");
  await ada.find("combobox", /./);
  await ada.type("suggest a title");
  await ada.click("option", /Suggest a title and labels/);
  await ada.read("For 2 notes");
  await ada.read(SUGGESTION.summary);
  await ada.press("Escape");

  // A plain click reduces the choice to the bread note again, so the cue is missing this time.
  await ada.click("row", /bread/);
  await ada.click("row", /bread/, "right");
  await ada.click("menuitem", "Suggest a title and labels");
  await ada.read("The model gave no usable answer");
});

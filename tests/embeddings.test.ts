/*
 * Covers search by meaning with a small model file on this computer and with a service that needs
 * a key. Both tests import the same two notes through `startWithNotes`, then set up the search in
 * the window. The first counts stored vectors before and after, while the second looks at the
 * texts the service received and changes the accepted key to make it refuse.
 */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it, onTestFinished } from "vitest";
import { EmbeddingIpcChannel } from "../shared/channels/embeddings.ts";
import { VaultIpcChannel } from "../shared/channels/vault.ts";
import { writeFiles } from "../src/main/features/import-v2/framework/testing/write-files.ts";
import { tempFolder } from "../src/main/libs/testing/temp-folder.ts";
import {
  refusal,
  startEmbeddingServices,
} from "../src/main/services/embeddings/testing/embedding-services.ts";
import { Application } from "./support/application.ts";
import { ask } from "./support/ask.ts";
import { beginImport } from "./support/begin-import.ts";
import { Person } from "./support/person.ts";
import { settleIn } from "./support/settled-in.ts";
import { writeEmbeddingModel } from "./support/tiny-models/write-embedding-model.ts";
import { until } from "./support/until.ts";

const NOTES = { "Notes/bread.md": "# Bread\n\nIt rises.", "Notes/train.md": "It leaves at noon." };

/**
 * Stopping is registered before the window is awaited, so a failed start is cleaned up too. Only
 * the subfolder “Notes” is dropped, which keeps the other files in `folder`, such as the model,
 * out of the import.
 */
async function startWithNotes(folder: string, environment: NodeJS.ProcessEnv) {
  writeFiles(folder, NOTES);
  const application = new Application({ environment });
  onTestFinished(() => application.stop());
  const ada = new Person(await application.mainPage());
  await settleIn(ada);
  await beginImport(ada, "markdown");
  await ada.drop(join(folder, "Notes"));
  await ada.click("button", "Import");
  await ada.read("Added");
  return { application, ada };
}

/**
 * The statistics are kept per vault, so the active vault's id has to be fetched first. A missing
 * count becomes NaN, which fails the comparison with 0 as well as the one for more than 0.
 */
async function countVectors({ page }: Person): Promise<number> {
  const request = async (channel: string, payload?: object) =>
    ((await ask(page, channel, payload)) as { readonly data: Record<string, unknown> }).data;
  const { vault } = await request(VaultIpcChannel.GET_ACTIVE_VAULT);
  const vaultId = (vault as { readonly id: string }).id;
  return Number((await request(EmbeddingIpcChannel.GET_STATS, { vaultId })).totalItems);
}

it("A search that finds nothing leads to a model on this computer, and back", async () => {
  const folder = tempFolder();
  const modelPath = join(folder, "tiny.gguf");
  writeEmbeddingModel(modelPath);
  const dialogs = join(folder, "dialogs.json");
  // Maps the title of a file dialog to the paths it answers with, so no system dialog has to be
  // operated.
  writeFileSync(dialogs, JSON.stringify({ "Select GGUF Embedding Model": [modelPath] }));
  const { application, ada } = await startWithNotes(folder, { KESTRUNE_E2E_DIALOGS: dialogs });
  expect(await countVectors(ada)).toBe(0);
  // Neither note holds this word, so the search comes up empty and offers the link to the setup.
  await ada.page.evaluate(() => {
    window.location.hash = "#/search?q=harbour";
  });
  await ada.click("link", "Set up search by meaning");
  await ada.click("button", "Use A model on this computer");
  await ada.click("button", "Choose file");
  await ada.read("Can be found by meaning");
  expect(await countVectors(ada)).toBeGreaterThan(0);

  await ada.click("button", "Leave “Notes” out");
  await ada.click("button", "Leave out");
  await ada.read("Found by its words only.");
  // Polled, as the vectors may go a little later than the message appears.
  await until(async () => (await countVectors(ada)) === 0);
  await ada.click("link", "Back to your search");
  await ada.read("Nothing found");
  expect(application.readErrors()).toBe("");
});

it("Texts go to a service once its key is known to work, and wait when it is refused later", async () => {
  // The handler reads this variable at each request, so a new value changes the answers from the
  // next request on. It compares only the end of the header, because the scheme stands before the
  // key.
  let accepted = "good-key";
  await using services = await startEmbeddingServices(({ headers }) =>
    headers.authorization?.endsWith(accepted) ? undefined : refusal(401, "Incorrect API key provided"),
  );
  const folder = tempFolder();
  const { KESTRUNE_OPENAI_EMBEDDING_URL } = process.env;
  const { ada } = await startWithNotes(folder, { KESTRUNE_OPENAI_EMBEDDING_URL });
  await ada.page.evaluate(() => {
    window.location.hash = "#/settings/meaning";
  });
  await ada.click("button", "Use OpenAI");
  await ada.fill("Your key for OpenAI", "bad-key");
  await ada.press("Enter");
  await ada.click("button", "Go on unprotected");
  await ada.read("OpenAI doesn’t accept the key.");
  // “noon” occurs in the train note, so its absence shows that a key is tried out before the text
  // of that note is handed over.
  expect(services.requests.flatMap(({ texts }) => texts).join()).not.toContain("noon");
  await ada.fill("Your key for OpenAI", accepted);
  await ada.press("Enter");
  await ada.read("Can be found by meaning");

  // Each call adds a new note, since without a new text there would be nothing to send and no
  // refusal to report. It ends in the settings, where the caller mends the matter.
  const updateInVain = async (notes: Record<string, string>) => {
    writeFiles(folder, notes);
    await beginImport(ada, "markdown");
    await ada.drop(join(folder, "Notes"));
    await ada.click("button", "Update");
    await ada.click("link", "Search by meaning needs you");
    await ada.click("button", "Open settings");
  };
  accepted = "no key for now";
  await updateInVain({ "Notes/ship.md": "It sails at dawn." });
  // The stored key is valid again, so a test is enough to resume. In the next round the service
  // wants another key, and the stored one has to be replaced.
  accepted = "good-key";
  await ada.click("button", "Test");
  await ada.read("Can be found by meaning");

  accepted = "new-key";
  await updateInVain({ "Notes/plane.md": "It lands at midnight." });
  await ada.click("button", "Change key");
  await ada.fill("Your key for OpenAI", accepted);
  await ada.press("Enter");
  await ada.read("Can be found by meaning");
  // The plane note was imported while the key was refused, so it must have waited and been sent
  // after the change.
  expect(services.requests.flatMap(({ texts }) => texts).join()).toContain("midnight");

  await ada.read("On this computer");
  await ada.page.evaluate(() => {
    window.location.hash = "#/search?q=landing";
  });
  await ada.read("Texts go to OpenAI");
  // The last request holds the search words alone, without any text of the notes.
  expect(services.requests.at(-1)!.texts).toEqual(["landing"]);
});

/*
 * Gives each thing that can be deleted a word of its own and spreads the words through
 * translations, summaries, packages, the answers to a connected program and the index for the
 * search by meaning. The things are then deleted in different ways. Once the process has ended,
 * the files in the application's folder are searched, and only the word of the vault may be left.
 * A second start deletes the vault itself, after which no word may be found. Both runs build the
 * index, but one switches the search off before the deletions.
 */
import { globSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { gunzipSync } from "node:zlib";
import { Client } from "@modelcontextprotocol/sdk/client/index.js";
import { StdioClientTransport } from "@modelcontextprotocol/sdk/client/stdio.js";
import Database from "better-sqlite3";
import { expect, it, onTestFinished } from "vitest";
import { ActionRegistryIpcChannel } from "../shared/channels/actions.ts";
import { AugmentationIpcChannel } from "../shared/channels/augmentation.ts";
import { DatastoreIpcChannel } from "../shared/channels/datastore.ts";
import { ProjectIpcChannel } from "../shared/channels/projects.ts";
import { SettingsIpcChannel } from "../shared/channels/settings.ts";
import { SettingsLegacyIpcChannel } from "../shared/channels/settings-legacy.ts";
import { VaultIpcChannel } from "../shared/channels/vault.ts";
import type { McpClientConfig } from "../shared/mcp-bridge/bridge-status.ts";
import { tempFolder } from "../src/main/libs/testing/temp-folder.ts";
import { ModelServices } from "../src/main/services/agent/testing/model-services.ts";
import { ask } from "./support/ask.ts";
import { importNotes } from "./support/import-notes.ts";
import { openSecureStorage } from "./support/open-secure-storage.ts";
import { Person } from "./support/person.ts";
import { settleIn } from "./support/settled-in.ts";
import { startApplication } from "./support/start.ts";
import { writeEmbeddingModel } from "./support/tiny-models/write-embedding-model.ts";

/** Longer than a question that has just come ignores clicks. */
const SETTLED_MS = 700;
/** Each thing that is deleted has a word of its own that ends so. */
const WORD = /\w*quokka/g;

interface Stored {
  readonly id: number;
  readonly datastoreId: number;
  readonly guid: string;
}

// biome-ignore lint/suspicious/noExplicitAny: each request has an answer of its own.
type Answer = any;

/**
 * Searches the bytes of the files and not the records in them, so it also finds what a database
 * has deleted but not yet overwritten. Each word comes once per file with the file's name before
 * it, as in "memory.db: firstquokka", so a failure shows where something was left.
 */
function findWords(folder: string): string[] {
  return readdirSync(folder, { withFileTypes: true, recursive: true })
    .filter((entry) => entry.isFile())
    .flatMap(({ parentPath, name }) => {
      const bytes = readFileSync(join(parentPath, name));
      // In latin1 each byte becomes one character, so binary files can be searched as well and the
      // words stay whole. Compressed files have to be unpacked first, as the words can't be seen
      // in them.
      const text = (name.endsWith(".gz") ? gunzipSync(bytes) : bytes).toString("latin1");
      return [...new Set(text.match(WORD) ?? [])].map((word) => `${name}: ${word}`);
    });
}

/**
 * Reads the configuration that the settings show for other programs and starts the command in it
 * as a child process, which speaks MCP over its standard input and output. The window stays on the
 * settings page afterwards. Closing is also registered for the end of the test, in case it fails
 * before the caller closes the client.
 */
async function connectProgram(ada: Person): Promise<Client> {
  await ada.page.evaluate(() => {
    window.location.hash = "#/settings/connections";
  });
  const shown = await ada.page.waitForSelector("pre::-p-text(mcpServers)");
  const text = await shown!.evaluate(({ textContent }) => textContent!);
  const { command, args, env } = (JSON.parse(text) as McpClientConfig).mcpServers.kestrune;
  const client = new Client({ name: "Bird Watcher", version: "1.0.0" });
  // The empty PATH shows that the command works without finding other programs through it.
  await client.connect(
    new StdioClientTransport({ command, args: [...args], env: { ...env, PATH: "" }, stderr: "ignore" }),
  );
  onTestFinished(() => client.close());
  return client;
}

it.each([{ meaning: "on" }, { meaning: "off" }])(
  "Nothing is left of what was deleted, with the search by meaning $meaning",
  { timeout: 300_000 },
  async ({ meaning }) => {
    const modelPath = join(tempFolder(), "tiny.gguf");
    writeEmbeddingModel(modelPath);
    const dialogs = join(tempFolder(), "dialogs.json");
    writeFileSync(dialogs, JSON.stringify({ "Select GGUF Embedding Model": [modelPath] }));
    // The model answers with the last of the words that it was sent, so "The firstquokka sleeps."
    // becomes "Das firstquokka schläft." This way a translation carries the word of its source
    // into the places where translations are kept.
    const services = await ModelServices.start(({ sent }) => ({
      text: `Das ${sent.match(WORD)?.at(-1)} schläft.`,
    }));
    onTestFinished(() => services.close());
    const environment = { ...services.environment, KESTRUNE_E2E_DIALOGS: dialogs };
    const first = startApplication({ environment });
    const { userDataFolder } = first;
    const ada = new Person(await first.mainPage());
    // Fails at once, naming the channel, when a request didn't succeed. Otherwise a refused
    // deletion would be noticed only much later, as a word that was left.
    const request = async (channel: string, payload?: object): Promise<Answer> => {
      const answer = (await ask(ada.page, channel, payload)) as Answer;
      expect(answer, channel).toMatchObject({ success: true });
      return answer.data;
    };
    const run = async (actionId: string, input: object): Promise<Answer> =>
      request(ActionRegistryIpcChannel.INVOKE, { actionId, input });
    await settleIn(ada);
    const { vault: active } = await request(VaultIpcChannel.GET_ACTIVE_VAULT);
    const vaultId: string = active.id;

    // One source for each way of deleting: "single" alone, "first" and "second" together, "closed"
    // after the AI has lost access to it, and "vault" only with the whole vault.
    for (const name of ["single", "first", "second", "closed", "vault"]) {
      await importNotes(ada, `The ${name}`, { "note.md": `The ${name}quokka sleeps.` });
    }
    // Returns the ids in the form that later requests take. A view has to exist before a block can
    // be put into it, so it is created first when one is named.
    const addProject = async (name: string, viewId?: string) => {
      const { project } = await request(ProjectIpcChannel.CREATE, { vaultId, name });
      const document = { vaultId, projectId: project._id, viewId };
      if (viewId) await request(ProjectIpcChannel.CREATE_DOCUMENT_VIEW, { ...document, name: "Letter" });
      const content = `The ${name}quokka sleeps.`;
      await request(ProjectIpcChannel.CREATE_DOCUMENT_BLOCK, { ...document, content });
      return document;
    };
    const letter = await addProject("document", "letter");
    const project = await addProject("project");

    // The ids of the blocks and their sources are read straight from the vault's database. The
    // connection is read-only and closed soon after, because an open reader can keep SQLite from
    // clearing its write-ahead log.
    const [databasePath] = globSync(join(userDataFolder, `config/vaults/*/${vaultId}.db`));
    const database = new Database(databasePath!, { readonly: true });
    const find = (word: string) =>
      database
        .prepare<[string], Stored>(
          `SELECT block._id AS id, datastore AS datastoreId, guid FROM block
         JOIN datastore ON datastore._id = datastore WHERE content GLOB ?`,
        )
        .get(`*${word}quokka*`)!;
    const words = ["single", "first", "second", "closed", "vault", "document", "project"];
    // Looked up now, while a word stands only in its source. Later there are summaries and
    // translations that hold it too.
    const stored = new Map(words.map((word) => [word, find(word)]));
    database.close();
    await openSecureStorage(ada.page);
    const token = { userInitiated: true, service: "openai", token: "sk-of-ada" };
    await ask(ada.page, SettingsLegacyIpcChannel.SET_TOKEN, token);
    // One translation is made through the window. The one for all seven blocks and the summaries
    // go through actions.
    await ada.click("link", "Browse");
    await ada.click("treeitem", /^note/, "right");
    await ada.click("menuitem", "Sum up or translate");
    await ada.click("radio", "Translation into English");
    await ada.click("combobox", "Written by");
    await ada.click("option", /GPT-5\.4 Mini/i);
    await ada.click("button", "Translate");
    await ada.read("schläft.");
    await ada.click("button", "Close");
    const blockIds = [...stored.values()].map(({ id }) => id);
    const { jobId } = await run("augment.translate", { blockIds });
    const readKept = () => request(AugmentationIpcChannel.GET_KEPT_TEXTS, { jobId });
    // All seven texts must have arrived before anything is deleted, or the job could still write a
    // word afterwards.
    await expect.poll(readKept, { timeout: 30_000 }).toMatchObject({ texts: { length: words.length } });
    for (const [word, { id }] of stored) {
      const outputText = `A ${word}quokka is asleep.`;
      await run("augment.promote", { sourceBlockId: id, actionId: "augment.summarize", outputText });
      const selectors = [{ type: "block-roots", blockIds: [id] }];
      await run("context.package.generate", { vaultId, selectors, title: word });
      await run("block.previewAiMetadata", { blockIds: [String(id)] });
    }
    const listPackages = async (): Promise<Answer[]> =>
      (await run("context.package.list", { vaultId })).packages;
    // Packages are finished in the background, so this waits for all seven. Each has its word as
    // title, by which the remaining one is recognized after the deletions.
    await expect
      .poll(async () => (await listPackages()).filter(({ status }) => status === "succeeded").length, {
        timeout: 30_000,
      })
      .toBe(words.length);

    const program = await connectProgram(ada);
    const read = async (name: string, query: object) => {
      const answer = await program.callTool({ name, arguments: { ...query } });
      // Makes sure that the text itself was handed out, and not just an answer without results.
      expect(JSON.stringify(answer), name).toContain("quokka sleeps");
    };
    // Only the first five words come from imported notes. Those of the two projects are read
    // through the project tool below.
    for (const word of words.slice(0, 5)) await read("vault_search_lexical", { query: `${word}quokka` });
    const { projectId, viewId } = letter;
    await read("project_listDocumentBlocks", { projectId, viewId });
    await read("project_listDocumentBlocks", { projectId: project.projectId });
    // Not awaited, since the answer comes only after Ada has allowed the change. The new content
    // takes the place of the text with "documentquokka", which must then leave the files as well.
    const rewriting = program.callTool({
      name: "project_replaceDocumentContent",
      arguments: { projectId, viewId, rows: [{ content: "All is new." }] },
    });
    await ada.click("link", /question/);
    await new Promise((resolve) => setTimeout(resolve, SETTLED_MS));
    await ada.click("button", "Allow");
    expect(await rewriting).not.toHaveProperty("isError");
    await program.close();

    await ada.page.evaluate(() => {
      window.location.hash = "#/settings/meaning";
    });
    await ada.click("button", "Use A model on this computer");
    await ada.click("button", "Choose file");
    // Several programs may be at work on this computer.
    const findState = () => ada.page.$("::-p-text(Can be found by meaning)");
    // Waits in both runs until the index is built, so that there is something in it to be deleted.
    await expect.poll(findState, { timeout: 90_000 }).toBeTruthy();
    // Switched off only after the index was built: what it holds must go even when the search is
    // no longer in use.
    if (meaning === "off") {
      const flag = { userId: active.ownerId, flag: "embedding-enabled", value: false };
      await request(SettingsIpcChannel.SET_FEATURE_FLAG, flag);
    }

    const datastoreOf = (word: string) => stored.get(word)!;
    const deleteSource = (word: string) =>
      request(DatastoreIpcChannel.DELETE_DATASTORE, { vaultId, id: datastoreOf(word).datastoreId });
    await deleteSource("single");
    const datastoreGuids = ["first", "second"].map((word) => datastoreOf(word).guid);
    await request(DatastoreIpcChannel.BULK_DELETE, { vaultId, datastoreGuids });
    for (const guid of datastoreGuids) {
      // The bulk request may be answered before the sources are gone, so each is asked for until
      // there is none.
      const findSource = () => request(DatastoreIpcChannel.GET_DATASTORE_BY_GUID, { vaultId, guid });
      await expect.poll(findSource, { timeout: 30_000 }).toBeNull();
    }
    // Denied before the deletion, so that the copies made while the AI still had access must be
    // found and removed nevertheless.
    const closed = { vaultId, id: datastoreOf("closed").datastoreId, aiAccess: "denied" };
    await request(DatastoreIpcChannel.SET_AI_ACCESS, closed);
    await deleteSource("closed");
    const { views } = await request(ProjectIpcChannel.LIST_DOCUMENT_VIEWS, letter);
    expect(views).toHaveLength(3);
    // The project of the letter itself stays. Only its views other than the default one are
    // deleted.
    for (const { id, isDefault } of views) {
      if (!isDefault) await request(ProjectIpcChannel.DELETE_DOCUMENT_VIEW, { ...letter, viewId: id });
    }
    await request(ProjectIpcChannel.DELETE, { ...project, confirmationName: "project" });
    // Packages go along with what they were made from, even that of the letter, whose project
    // still exists.
    await expect.poll(async () => (await listPackages()).map(({ title }) => title)).toEqual(["vault"]);
    await ada.page.close({ runBeforeUnload: true });
    // The files are searched only after the process has ended, when it can no longer write to
    // them.
    await first.ended;
    expect(findWords(userDataFolder).filter((found) => !found.endsWith(": vaultquokka"))).toEqual([]);
    // The word of the vault must still be there. If nothing at all were found, the check above
    // would prove nothing.
    expect(findWords(userDataFolder)).not.toEqual([]);

    // A fresh process remembers nothing of the first, so it must find what belongs to the vault
    // from the folder alone.
    const second = startApplication({ userDataFolder, environment });
    const page = await second.mainPage();
    const deletion = await ask(page, VaultIpcChannel.DELETE_VAULT, { vaultId, deleteFiles: true });
    expect(deletion).toMatchObject({ success: true });
    await page.close({ runBeforeUnload: true });
    await second.ended;
    expect(findWords(userDataFolder)).toEqual([]);
  },
);

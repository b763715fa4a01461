/*
 * Gives a project a draft in the browser's storage and a file written by its assistant, deletes
 * the project in the window and checks that both are gone from the disk. Two more starts follow on
 * the same folder. The first finds the assistant's files put back and must remove them again. The
 * second finds no vault database, rebuilds the vault and must not show the project.
 */
import { cpSync, existsSync, globSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { expect, it, onTestFinished } from "vitest";
import { AgentIpcChannel } from "../shared/channels/agent.ts";
import { ProjectIpcChannel } from "../shared/channels/projects.ts";
import { VaultIpcChannel } from "../shared/channels/vault.ts";
import { tempFolder } from "../src/main/libs/testing/temp-folder.ts";
import { ModelServices } from "../src/main/services/agent/testing/model-services.ts";
import { ask } from "./support/ask.ts";
import { importNotes } from "./support/import-notes.ts";
import { Person } from "./support/person.ts";
import { settleIn } from "./support/settled-in.ts";
import { startApplication } from "./support/start.ts";

/** Longer than a question that has just come ignores clicks. */
const SETTLED_MS = 700;

/** As if a document could not be saved. Runs in the page. */
async function keepDraft(key: string, text: string): Promise<void> {
  // The function is sent to the page as source text, so it can use its arguments and the page's
  // globals but nothing from this module.
  const opening = indexedDB.open("kestrune-documents", 1);
  opening.onupgradeneeded = () => opening.result.createObjectStore("drafts");
  await new Promise((resolve) => opening.addEventListener("success", resolve));
  const transaction = opening.result.transaction("drafts", "readwrite");
  transaction.objectStore("drafts").put({ base: [], written: [{ content: text, markdown: text }] }, key);
  // A put is certain only when its transaction is complete. Closing afterwards matters too,
  // because an open connection would block a later upgrade or removal of the database.
  await new Promise((resolve) => transaction.addEventListener("complete", resolve));
  opening.result.close();
}

it("A deleted project takes drafts and its assistant's files along, and a rebuilt vault doesn't bring them back", {
  timeout: 180_000,
}, async () => {
  const input = { path: "plan.md", content: "About the quokka" };
  // A request with the id of a call in it means that the tool has already run, so the model
  // finishes with text. Otherwise it asks to write the file. Without this distinction it would ask
  // again after each result.
  const services = await ModelServices.start(({ sent }) =>
    sent.includes("call_") ? { text: "Written." } : { calls: [{ name: "fs_workspace_write", input }] },
  );
  onTestFinished(() => services.close());
  const dialogs = join(tempFolder(), "dialogs.json");
  writeFileSync(dialogs, JSON.stringify({ "Vault Database Missing": "OK" }));
  const environment = { ...services.environment, KESTRUNE_E2E_DIALOGS: dialogs };
  const first = startApplication({ environment });
  const { userDataFolder } = first;
  let ada = new Person(await first.mainPage());
  await settleIn(ada);
  await importNotes(ada, "Diary", { "monday.md": "Rain." });
  const { data: active } = (await ask(ada.page, VaultIpcChannel.GET_ACTIVE_VAULT)) as {
    data: { vault: { id: string } };
  };
  const vaultId = active.vault.id;
  const { data: created } = (await ask(ada.page, ProjectIpcChannel.CREATE, { vaultId, name: "Moving" })) as {
    data: { agentId: string; project: { _id: number } };
  };
  // The key consists of the vault's id, the project's id and an empty last part, as in "vault-a 7
  // ". The deletion has to recognize the draft by it.
  await ada.page.evaluate(keepDraft, `${vaultId} ${created.project._id} `, "About the wombat");
  await ask(ada.page, AgentIpcChannel.STREAM_CHAT, { agentId: created.agentId, prompt: "Plan it", vaultId });
  await ada.click("link", "Ask");
  await ada.click("link", /^Plan it/);
  await ada.find("button", "Allow");
  await wait(SETTLED_MS);
  await ada.click("button", "Allow");
  await ada.read("Written.");
  // A file can vanish between being listed and being read, hence the look whether it exists.
  // Reading as latin1 allows binary files to be searched as well.
  const findTexts = (folder: string, word: string) =>
    globSync(join(userDataFolder, folder), { withFileTypes: true })
      .filter((entry) => entry.isFile())
      .map(({ parentPath, name }) => join(parentPath, name))
      .filter((path) => existsSync(path) && readFileSync(path, "latin1").includes(word));
  const findWritten = () => findTexts("vaults-data/*/datastores/*/events/*/*", "quokka");
  await expect.poll(findWritten, { timeout: 30_000 }).not.toEqual([]);
  // Shows that the draft has reached the disk. Otherwise finding none after the deletion would
  // mean nothing.
  expect(findTexts("browser/**", "wombat")).not.toEqual([]);
  const [ofProject] = findWritten();
  // The folder around the written file is set aside before the deletion, so that it can be put
  // back for the second start.
  const copy = join(tempFolder(), "copy");
  cpSync(dirname(ofProject!), copy, { recursive: true });

  await ada.click("link", "Moving", "right");
  await ada.click("menuitem", "Delete");
  await ada.fill("Type “Moving” to go on", "Moving");
  await ada.click("button", "Delete project");
  await ada.read("Deleted “Moving”");
  // Checked without polling: the assistant's files must already be gone when the window reports
  // the deletion.
  expect(findWritten()).toEqual([]);
  await ada.click("link", "Activity");
  await ada.read("A project");
  const notes = globSync(join(userDataFolder, "vaults-data/*/vault-sources.json"));
  await expect.poll(() => readFileSync(notes[0]!, "utf8")).not.toContain("Moving");

  await ada.page.close({ runBeforeUnload: true });
  await first.ended;
  // The browser's storage is searched only now, as its files may still change while the process
  // runs.
  expect(findTexts("browser/**", "wombat")).toEqual([]);

  // As if the application had been killed before they were deleted.
  cpSync(copy, dirname(ofProject!), { recursive: true });
  const second = startApplication({ userDataFolder, environment });
  await second.mainPage();
  // Nothing is clicked in this run, so the start alone has to notice the leftover files and delete
  // them.
  await expect.poll(findWritten, { timeout: 30_000 }).toEqual([]);
  second.process.kill("SIGKILL");
  await second.ended;

  // The pattern ends in a star to take the write-ahead log and other companion files along with
  // the database.
  for (const file of globSync(join(userDataFolder, "config/vaults/*/vault-*.db*"))) rmSync(file);
  ada = new Person(await startApplication({ userDataFolder, environment }).mainPage());
  await ada.click("button", "Rebuild the vault");
  await ada.click("button", "Rebuild the vault");
  await ada.read("is back");
  await ada.click("button", "Done");
  await ada.click("link", "Home");
  // The diary is the one source that comes back. The project would otherwise show up in the count
  // or as a link.
  await ada.read("from 1 source");
  expect(await ada.examine("link", /Moving/)).toBeUndefined();
});

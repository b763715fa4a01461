/*
 * Fills an application's folder with a note, a chat and an attached file, closes the application
 * and starts it again on a copy of the folder. The thread and the vault are then deleted in the
 * copy. Their files must disappear there, while those of the original must stay equal to what was
 * read before copying. A stored absolute path that still led to the original folder would show up
 * here.
 */
import { cpSync, globSync, readFileSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it, onTestFinished } from "vitest";
import { AgentIpcChannel } from "../shared/channels/agent.ts";
import { VaultIpcChannel } from "../shared/channels/vault.ts";
import type { VaultInfo } from "../src/main/filesystem/vaults/vault-service.ts";
import { tempFolder } from "../src/main/libs/testing/temp-folder.ts";
import { ModelServices } from "../src/main/services/agent/testing/model-services.ts";
import { ask } from "./support/ask.ts";
import { importNotes } from "./support/import-notes.ts";
import { Person } from "./support/person.ts";
import { settleIn } from "./support/settled-in.ts";
import { startApplication } from "./support/start.ts";

/** What vaults and agents keep as files, without what each start writes anew. */
function readFiles(userDataFolder: string): Record<string, string> {
  // The paths are relative to the folder, so the results for the original and the copy have the
  // same keys.
  const paths = globSync("{config/agent-workspaces,vaults-data}/**", { cwd: userDataFolder });
  // The pattern also matches folders, which can't be read as text. The expression leaves out names
  // such as vault-sources.json.
  const files = paths.filter(
    (path) => statSync(join(userDataFolder, path)).isFile() && !/vault-\w+\.json$/.test(path),
  );
  return Object.fromEntries(files.map((path) => [path, readFileSync(join(userDataFolder, path), "utf8")]));
}

it("What is deleted in a copy of the application's folder is gone there, and the original stays whole", {
  timeout: 120_000,
}, async () => {
  const services = await ModelServices.start(() => ({ text: "A letter." }));
  onTestFinished(() => services.close());
  services.localModels = [{ id: "qwen3-8b" }];
  const { environment } = services;
  const original = startApplication({ environment });
  const ada = new Person(await original.mainPage());
  await settleIn(ada);
  await importNotes(ada, "Letters", { "bob.md": "Dear Bob" });
  const letter = join(tempFolder(), "letter.txt");
  writeFileSync(letter, "Dear Ada");
  await ada.click("link", "Ask");
  await ada.drop(letter);
  await ada.find("button", "Remove letter.txt");
  await ada.click("textbox", "Message");
  await ada.type("What is this?");
  await ada.press("Enter");
  await ada.read("A letter.");
  await ada.page.close({ runBeforeUnload: true });
  // The folder may be read and copied only when the process has ended, as it could still be
  // writing before that.
  await original.ended;
  const files = readFiles(original.userDataFolder);
  // Without this check, the later ones could pass because nothing had been stored at all. The
  // attached letter is kept word for word, while the note may have other text around it.
  expect(Object.values(files)).toEqual(
    expect.arrayContaining(["Dear Ada", expect.stringContaining("Dear Bob")]),
  );

  const userDataFolder = join(tempFolder(), "copy");
  cpSync(original.userDataFolder, userDataFolder, { recursive: true });
  const page = await startApplication({ userDataFolder, environment }).mainPage();
  const request = async <Answer>(channel: string, payload = {}) =>
    ((await ask(page, channel, payload)) as { data: Answer }).data;
  const { vault } = await request<{ vault: VaultInfo }>(VaultIpcChannel.GET_ACTIVE_VAULT);
  const ofVault = { vaultId: vault.id };
  const { threads } = await request<{ threads: { id: string }[] }>(AgentIpcChannel.LIST_THREADS, ofVault);
  expect(threads).toHaveLength(1);
  await request(AgentIpcChannel.DELETE_THREADS, { threadIds: threads.map(({ id }) => id) });
  // The files may go a little after the answer has come, hence the polling.
  await expect.poll(() => Object.values(readFiles(userDataFolder))).not.toContain("Dear Ada");
  const deletion = await request(VaultIpcChannel.DELETE_VAULT, { ...ofVault, deleteFiles: true });
  expect(deletion).toMatchObject({ success: true });
  await expect.poll(() => readFiles(userDataFolder)).toEqual({});
  expect(readFiles(original.userDataFolder)).toEqual(files);
});

/*
 * Checks search beneath the screen: notes are imported through the window, but queries, flags and
 * the search history go through IPC requests sent from its page. One note is found by word first,
 * then by meaning once embedding is switched on and has caught up, and by word alone again when it
 * is switched off. At the end a tracked query is read back, and clearing the user profile has to
 * remove the database file of the history.
 */
import { existsSync } from "node:fs";
import { join } from "node:path";
import { expect, it, onTestFinished } from "vitest";
import { EmbeddingIpcChannel } from "../shared/channels/embeddings.ts";
import { SearchIpcChannel } from "../shared/channels/sessions.ts";
import { SettingsIpcChannel } from "../shared/channels/settings.ts";
import { SystemIpcChannel } from "../shared/channels/system.ts";
import { VaultIpcChannel } from "../shared/channels/vault.ts";
import { writeFiles } from "../src/main/features/import-v2/framework/testing/write-files.ts";
import { tempFolder } from "../src/main/libs/testing/temp-folder.ts";
import type { HybridSearchResponse } from "../src/main/services/search/hybrid-search.ts";
import { Application } from "./support/application.ts";
import { ask } from "./support/ask.ts";
import { beginImport } from "./support/begin-import.ts";
import { Person } from "./support/person.ts";
import { settleIn } from "./support/settled-in.ts";
import { writeEmbeddingModel } from "./support/tiny-models/write-embedding-model.ts";
import { until } from "./support/until.ts";

it("What is imported is found by word at once, and by meaning as soon as it is embedded", async () => {
  const folder = tempFolder();
  const modelPath = join(folder, "tiny.gguf");
  writeEmbeddingModel(modelPath);
  writeFiles(folder, { "Notes/bread.md": "# Bread\n\nIt rises.", "Notes/train.md": "It leaves at noon." });
  const application = new Application({ environment: { LOCAL_LLAMA_MODEL_PATH: modelPath } });
  onTestFinished(() => application.stop());
  const ada = new Person(await application.mainPage());
  await settleIn(ada);
  await beginImport(ada, "markdown");
  await ada.drop(join(folder, "Notes"));
  await ada.click("button", "Import");
  await ada.read("Added");

  const request = async <Data>(channel: string, payload?: object) =>
    ((await ask(ada.page, channel, payload)) as { readonly data: Data }).data;
  const { vault } = await request<{ vault: { id: string } }>(VaultIpcChannel.GET_ACTIVE_VAULT);
  const { userId } = await ada.page.evaluate(() => window.kestrune.initialFlags());
  // Reduces a response to the texts found and the limitations reported, so that one comparison
  // covers both.
  const search = async (query: string) => {
    const payload = { vaultId: vault.id, query };
    const { data, meta } = await request<HybridSearchResponse>(EmbeddingIpcChannel.HYBRID_SEARCH, payload);
    return { texts: data.map(({ content }) => content), limitations: meta.limitations };
  };
  const setFlag = (flag: string, value: boolean) =>
    request(SettingsIpcChannel.SET_FEATURE_FLAG, { userId, flag, value });

  await setFlag("embedding-enabled", true);
  // Expected twice, before anything is embedded and after local embedding is switched off again,
  // when the embeddings already made must no longer count.
  const byWord = { texts: ["It leaves at noon."], limitations: ["semantic-search-nothing-embedded"] };
  expect(await search("noon")).toEqual(byWord);
  await setFlag("local-embedding-enabled", true);
  // No text holds both words.
  await until(async () => (await search("leaves early")).texts.length > 0, 30_000);
  // “leaves” stands in the note about the train and “early” in neither, so only meaning can bring
  // it up. Just the first text is compared, as less similar ones may follow, and the limitation
  // has to be gone.
  const { texts, limitations } = await search("leaves early");
  expect([texts[0], limitations]).toEqual(["It leaves at noon.", undefined]);
  await setFlag("local-embedding-enabled", false);
  expect(await search("noon")).toEqual(byWord);

  await request(SearchIpcChannel.TRACK_SEARCH, { query: "leaves early", vaultId: vault.id });
  const recent = await request(SearchIpcChannel.GET_RECENT_SEARCHES, {});
  // Arrays must agree in length here, so the tracked query has to be the only one: the searches
  // made above by request leave no entry.
  expect(recent).toMatchObject({ searches: [{ query: "leaves early" }] });
  expect(application.readErrors()).toBe("");
  const history = join(application.userDataFolder, "config/database/session.db");
  // Without this check, a wrong path would let the last expectation pass.
  expect(existsSync(history)).toBe(true);
  await ask(ada.page, SystemIpcChannel.CLEAR_USER_DATA, { categories: ["userProfile"] });
  expect(existsSync(history)).toBe(false);
});

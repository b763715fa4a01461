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

it("What is imported gets its vectors from a model on this computer, once the user wants that", async () => {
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

  const request = async (channel: string, payload?: object) =>
    ((await ask(ada.page, channel, payload)) as { readonly data: Record<string, unknown> }).data;
  const { vault } = await request(VaultIpcChannel.GET_ACTIVE_VAULT);
  const vaultId = (vault as { readonly id: string }).id;
  const count = async () => Number((await request(EmbeddingIpcChannel.GET_STATS, { vaultId })).totalItems);
  expect(await count()).toBe(0);
  const { userId } = await ada.page.evaluate(() => window.kestrune.initialFlags());
  for (const flag of ["local-embedding-enabled", "embedding-enabled"]) {
    await request(SettingsIpcChannel.SET_FEATURE_FLAG, { userId, flag, value: true });
  }
  await until(count, 30_000);
  expect(application.readErrors()).toBe("");
});

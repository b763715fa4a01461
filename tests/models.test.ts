/*
 * Stores a key with a local server in the provider's place, ends the application and starts it
 * again on the same data folder. The server notes the key of each request, which shows when the
 * provider is asked and with what. Before secure storage is opened again the models have to be
 * listed without a request, and afterwards the stored key has to be used. Last, databases and logs
 * are searched for the key.
 */
import { globSync, readFileSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import type { Page } from "puppeteer-core";
import { expect, it, onTestFinished } from "vitest";
import { ModelCatalogIpcChannel } from "../shared/channels/model-catalog.ts";
import { SettingsLegacyIpcChannel } from "../shared/channels/settings-legacy.ts";
import type { CatalogModel } from "../shared/models/catalog-model.ts";
import { ask } from "./support/ask.ts";
import { openSecureStorage } from "./support/open-secure-storage.ts";
import { startApplication } from "./support/start.ts";
import { until } from "./support/until.ts";

const KEY = "sk-marked-7f3a9c51";

it("The models of a stored key are there after a restart, and the key is nowhere to be read", async () => {
  const keys: unknown[] = [];
  const provider = createServer((request, response) => {
    // A request without the header is noted as undefined, so it would show in the comparisons
    // below.
    keys.push(request.headers["x-api-key"]);
    response.end(JSON.stringify({ data: [{ id: "model-of-tomorrow" }] }));
  }).listen(0, "127.0.0.1");
  // Port 0 lets the system pick a free one, which is known only once the server listens.
  await new Promise((resolve) => provider.once("listening", resolve));
  onTestFinished(() => void provider.close());
  const address = `http://127.0.0.1:${(provider.address() as AddressInfo).port}`;
  const environment = { KESTRUNE_ANTHROPIC_BASE_URL: address };

  const first = startApplication({ environment });
  const page = await first.mainPage();
  await openSecureStorage(page);
  const token = { userInitiated: true, service: "anthropic", token: KEY };
  expect(await ask(page, SettingsLegacyIpcChannel.SET_TOKEN, token)).toMatchObject({ status: "success" });
  first.process.kill("SIGTERM");
  await first.ended;
  // Forgets the requests of the first start, so that what follows belongs to the restart alone.
  keys.length = 0;

  const { userDataFolder } = first;
  const restarted = await startApplication({ userDataFolder, environment }).mainPage();
  expect(await listModels(restarted)).toContain("anthropic:claude-sonnet-4-6");
  expect(keys).toEqual([]);
  await openSecureStorage(restarted);
  await until(async () => (await listModels(restarted)).includes("anthropic:model-of-tomorrow"));
  // Sets leave open how often the provider was asked, but not with which key.
  expect(new Set(keys)).toEqual(new Set([KEY]));

  const files = globSync(join(userDataFolder, "config/{database,logs}/*.{db,db-wal,log}"));
  // Makes sure that there are files to search, as an empty list would pass too.
  expect(files.length).toBeGreaterThan(5);
  expect(files.filter((file) => readFileSync(file).includes(KEY))).toEqual([]);
});

async function listModels(page: Page): Promise<string[]> {
  const answer = await ask(page, ModelCatalogIpcChannel.GET_AVAILABLE, { userId: "ada" });
  const { models } = (answer as { data: { models: CatalogModel[] } }).data;
  return models.map(({ executionTargetId }) => executionTargetId);
}

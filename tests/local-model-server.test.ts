import { expect, it, onTestFinished } from "vitest";
import { AgentIpcChannel } from "../shared/channels/agent.ts";
import { ModelCatalogIpcChannel } from "../shared/channels/model-catalog.ts";
import type { CatalogModel } from "../shared/models/catalog-model.ts";
import { ModelServices } from "../src/main/services/agent/testing/model-services.ts";
import { ask } from "./support/ask.ts";
import { startApplication } from "./support/start.ts";
import { until } from "./support/until.ts";

it("The models of a server on this computer can be picked, until the user switches it off", async () => {
  const services = await ModelServices.start();
  onTestFinished(() => services.close());
  services.localModels = [{ id: "qwen3-8b" }, { id: "nomic-embed-text" }];
  const page = await startApplication({ environment: services.environment }).mainPage();
  const read = async <Data>(channel: string, request?: object) =>
    ((await ask(page, channel, request)) as { data: Data }).data;
  const listIds = async () => {
    const models = await read<CatalogModel[]>(ModelCatalogIpcChannel.GET_CURATED, { userId: "somebody" });
    return models.map(({ providerModelId }) => providerModelId);
  };

  expect(await read(AgentIpcChannel.REFRESH_LOCAL_SERVER)).toMatchObject({
    ...{ success: true, reachable: true, modelIds: ["qwen3-8b"] },
  });
  await until(async () => (await listIds()).includes("qwen3-8b"));

  expect(await read(AgentIpcChannel.SET_LOCAL_SERVER_CONFIG, { enabled: false })).toMatchObject({
    ...{ enabled: false, reachability: { reachable: false } },
  });
  await until(async () => (await listIds()).length === 0);
  expect(await read(AgentIpcChannel.GET_LOCAL_SERVER_CONFIG)).toMatchObject({ enabled: false });
});

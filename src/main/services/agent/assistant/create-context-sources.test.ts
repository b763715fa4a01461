import { expect, it, onTestFinished, vi } from "vitest";
import { AgentRunEventType } from "../../../../../shared/agent/agent-run-event-type.ts";
import { AgentIpcChannel } from "../../../../../shared/channels/agent.ts";
import { addRow } from "../../../database/vault/testing/temp-vault.ts";
import { ModelServices } from "../testing/model-services.ts";
import { startAgents } from "../testing/start-agents.ts";

it("has the record of an answer tell how much the vault holds on its question", async () => {
  const services = await ModelServices.start();
  onTestFinished(() => services.close());
  vi.stubEnv("LOCAL_SERVER_BASE_URL", services.baseUrls.local);
  onTestFinished(() => void vi.unstubAllEnvs());
  const { ask, eventBus, vault } = await startAgents();
  const datasource = addRow(vault, "datasource", { name: "files" });
  const datastore = addRow(vault, "datastore", { name: "Notes", status: "active", datasource });
  addRow(vault, "block", { content: "The heron fishes at dawn", datastore, container: null, id_path: "[]" });

  const records: unknown[] = [];
  eventBus.subscribe(AgentRunEventType.CONTEXT_ASSEMBLY, ({ data }) => records.push(data));
  await ask(AgentIpcChannel.STREAM_CHAT, { prompt: "heron", modelId: "qwen3-8b" });
  await vi.waitUntil(() => records.length > 0, { timeout: 15_000 });
  expect(records[0]).toMatchObject({
    sources: expect.arrayContaining([
      expect.objectContaining({ type: "retrieval", status: "selected", selectedCount: 1 }),
    ]),
  });
  expect(services.requests.every(({ sent }) => !sent.includes("at dawn"))).toBe(true);
});

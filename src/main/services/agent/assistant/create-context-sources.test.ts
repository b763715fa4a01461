import { expect, it, onTestFinished, vi } from "vitest";
import { AgentRunEventType } from "../../../../../shared/agent/agent-run-event-type.ts";
import { AgentIpcChannel } from "../../../../../shared/channels/agent.ts";
import { addRow } from "../../../database/vault/testing/temp-vault.ts";
import { ModelServices } from "../testing/model-services.ts";
import { startAgents } from "../testing/start-agents.ts";

const PATIENCE = { timeout: 15_000 };

it("has the record of an answer tell how much the vault holds on its question", async () => {
  const services = await ModelServices.start();
  onTestFinished(() => services.close());
  vi.stubEnv("LOCAL_SERVER_BASE_URL", services.baseUrls.local);
  onTestFinished(() => void vi.unstubAllEnvs());
  const { ask, eventBus, vault } = await startAgents();
  const datasource = addRow(vault, "datasource", { name: "files" });
  const datastore = addRow(vault, "datastore", { name: "Notes", status: "active", datasource });
  addRow(vault, "block", { content: "The heron fishes at dawn", datastore, container: null, id_path: "[]" });

  const records: { sources: { type: string; selectedCount: number }[] }[] = [];
  eventBus.subscribe(AgentRunEventType.CONTEXT_ASSEMBLY, ({ data }) => records.push(data as never));
  const countFound = async () => {
    records.length = 0;
    await ask(AgentIpcChannel.STREAM_CHAT, { prompt: "heron", modelId: "qwen3-8b" });
    const { sources } = await vi.waitUntil(() => records[0], PATIENCE);
    return sources.find(({ type }) => type === "retrieval")?.selectedCount;
  };
  // No answer waits for the first search of a vault, which takes longer than the next ones.
  await vi.waitUntil(async () => (await countFound()) === 1, PATIENCE);
  expect(services.requests.every(({ sent }) => !sent.includes("at dawn"))).toBe(true);
});

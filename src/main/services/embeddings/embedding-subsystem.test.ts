import { expect, it, vi } from "vitest";
import { EmbeddingIpcChannel, HybridSearchEventType } from "../../../../shared/channels/embeddings.ts";
import { tempInfrastructure } from "../../database/testing/temp-infrastructure.ts";
import { PersistableEventRegistry } from "../event-store/persistable-event-registry.ts";
import type { HybridSearch } from "../search/hybrid-search.ts";
import { getFlagCache } from "../settings/flag-cache.ts";
import { startSubsystem } from "../testing/start-subsystem.ts";
import { WorkerSemanticDbClient } from "../vectors/workers/worker-semantic-db-client.ts";
import { EmbeddingSubsystem } from "./embedding-subsystem.ts";
import { textRecord } from "./testing/text-record.ts";

const VAULT = "vault-1a";
const SEARCH = { vaultId: VAULT, query: "bread" };

async function start(hybridSearch?: HybridSearch) {
  const { connectionManager } = tempInfrastructure({}, VAULT);
  const registry = new PersistableEventRegistry();
  const started = await startSubsystem(
    (bus) => new EmbeddingSubsystem(bus, {} as never, connectionManager, hybridSearch, {} as never),
    {
      PersistableEventRegistry: registry,
      ContextInfra: { contextService: { getActiveUserContext: async () => ({}) } },
    },
  );
  return { ...started, registry, semanticDbPath: connectionManager.getDatabasePath(`${VAULT}-semantic.db`) };
}

it("tells how much of a vault is embedded", async () => {
  const { ask, semanticDbPath } = await start();
  const count = () => ask(EmbeddingIpcChannel.GET_STATS, { vaultId: VAULT });
  const nothing = { totalItems: 0, readyItems: 0, pendingItems: 0, collections: 0 };
  expect(await count()).toMatchObject(nothing);
  const client = new WorkerSemanticDbClient(semanticDbPath);
  client.connect();
  client.batchUpsert([{ ...textRecord("a"), embedding: Array<number>(768).fill(1) }]);
  client.close();
  expect(await count()).toMatchObject({ totalItems: 1, readyItems: 1, collections: 1 });
  expect(await ask(EmbeddingIpcChannel.GET_STATUS)).toMatchObject({ state: "idle" });
});

it("searches only where the user wants it, and keeps the reasons of a failure to itself", async () => {
  const search = vi.fn(async () => Promise.reject(new Error("secret detail")));
  const { ask } = await start({ search });
  const ofSearch = () => ask(EmbeddingIpcChannel.HYBRID_SEARCH, SEARCH);
  await expect(ofSearch()).rejects.toThrow("Semantic search is disabled. Enable it in Settings > Search.");
  expect(search).not.toHaveBeenCalled();
  getFlagCache().update("ada", { "embedding-enabled": true });
  await expect(ofSearch()).rejects.toThrow("Search failed. Please try again or switch to keyword search.");
});

it("has no answer to searches without the service for them", async () => {
  const { ask } = await start();
  await expect(ask(EmbeddingIpcChannel.HYBRID_SEARCH, SEARCH)).rejects.toThrow();
});

it("passes on how groups of results are used, and nothing else", async () => {
  const { ask, eventBus, events, registry } = await start();
  const channel = HybridSearchEventType.CLUSTER_DESCENDANT_CLICK;
  const hear = vi.fn();
  eventBus.subscribe(channel, hear);
  const click = { vaultId: VAULT, anchorSourceUid: "a", descendantSourceUid: "b" };
  const tell = (envelope: object | null) => ask(EmbeddingIpcChannel.PUBLISH_CLUSTER_EVENT, envelope!);
  const { descendantSourceUid, ...incomplete } = click;
  for (const refused of [{ channel, data: incomplete }, { channel: "vault:deleted", data: click }, null]) {
    expect(await tell(refused)).toMatchObject({ accepted: false });
  }
  expect(await tell({ channel, data: click })).toMatchObject({ accepted: true });
  expect(events).toMatchObject([[channel, click]]);
  expect(hear.mock.lastCall).toMatchObject([{ metadata: { source: "search-modal" } }]);
  expect(registry.resolve(channel)).toBe(channel);
});

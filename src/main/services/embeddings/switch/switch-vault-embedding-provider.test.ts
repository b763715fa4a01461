import { join } from "node:path";
import { beforeEach, expect, it } from "vitest";
import type { Preferences } from "../../../../../shared/settings/preferences.ts";
import type { UserSettingsInfo } from "../../../database/storage/settings-storage.ts";
import { tempFolder } from "../../../libs/testing/temp-folder.ts";
import { WorkerSemanticDbClient } from "../../vectors/workers/worker-semantic-db-client.ts";
import { startWorkerPool } from "../testing/start-worker-pool.ts";
import { textRecord } from "../testing/text-record.ts";
import { peekCollectionState } from "./peek-collection-state.ts";
import { reconcileInterruptedSwitches } from "./reconcile-interrupted-switches.ts";
import { switchVaultEmbeddingProvider } from "./switch-vault-embedding-provider.ts";

const VAULT = "vault-1a";
const KEY = "blocks.text.768";
const OLD = "gemini:old";
const NEW = "openai:new";
const logger = { warn: () => {} };

let semanticDbPath: string;
let preferences: Preferences;

beforeEach(() => {
  semanticDbPath = join(tempFolder(), "semantic.db");
  preferences = {};
});

const settingsStorage = {
  getUserSettings: async () => ({ preferences }) as UserSettingsInfo,
  updateUserSettings: async (_userId: string, change: { readonly preferences?: Preferences }) => {
    preferences = { ...preferences, ...change.preferences };
    return { preferences } as UserSettingsInfo;
  },
};

async function switchTo(toModelKey: string, more: object = {}) {
  const workerPool = await startWorkerPool();
  const change = { vaultId: VAULT, fromModelKey: OLD, toModelKey, userId: "ada" };
  return switchVaultEmbeddingProvider({ ...change, semanticDbPath, settingsStorage, workerPool, ...more });
}

function withDatabase<Result>(work: (client: WorkerSemanticDbClient) => Result): Result {
  const client = new WorkerSemanticDbClient(semanticDbPath);
  client.connect();
  try {
    return work(client);
  } finally {
    client.close();
  }
}

function embed(...texts: readonly string[]): void {
  const records = texts.map((text) => ({ ...textRecord(text), embedding: Array<number>(768).fill(1) }));
  withDatabase((client) => client.batchUpsert(records, OLD));
}

const readAll = <Row>(sql: string) => withDatabase(({ connection }) => connection.all<Row>(sql));

it("gives a vault to another model without the vectors of the last one", async () => {
  embed("a", "b");
  const steps: string[] = [];
  const result = await switchTo(NEW, {
    augmentationLock: {
      acquireSwitchLock: async () => void steps.push("lock"),
      releaseSwitchLock: () => steps.push("release"),
    },
    dropVectorCollection: async () => steps.push("drop"),
  });
  expect(result).toMatchObject({ archivedCount: 2, deletedVectorCount: 2 });
  expect(steps).toEqual(["lock", "drop", "release"]);
  expect(peekCollectionState(semanticDbPath, KEY, logger)).toEqual({ modelKey: NEW, hasReadyRows: false });
  expect(readAll("SELECT embedding_state AS state, model_key AS model FROM semantic_items")).toEqual([
    { state: "archived-other-model", model: OLD },
    { state: "archived-other-model", model: OLD },
  ]);
  expect(readAll("SELECT count(*) AS vectors FROM sem_vec_text_768")).toEqual([{ vectors: 0 }]);
  expect(readAll("SELECT state FROM vault_switch_history")).toEqual([{ state: "completed" }]);
  expect(Object.values(preferences)).toEqual([null]);
});

it("touches nothing while embedding jobs don't end, and remembers what was wanted", async () => {
  embed("a");
  const augmentationLock = { acquireSwitchLock: () => Promise.reject(new Error("busy")) };
  await expect(switchTo(NEW, { augmentationLock })).rejects.toThrow("busy");
  expect(peekCollectionState(semanticDbPath, KEY, logger)).toEqual({ modelKey: OLD, hasReadyRows: true });
  expect(Object.values(preferences)).toMatchObject([{ fromModelKey: OLD, toModelKey: NEW }]);
});

it("refuses a change to the same model", async () => {
  await expect(switchTo(OLD)).rejects.toThrow(`are identical ('${OLD}') — nothing to do`);
  expect(preferences).toEqual({});
});

it("finds out which changes were made before the process ended", async () => {
  embed("a");
  expect(reconcileInterruptedSwitches(semanticDbPath).reconciled).toBe(0);
  await switchTo(NEW);
  withDatabase(({ connection }) =>
    connection.run(
      `INSERT INTO vault_switch_history (vault_id, from_model_key, to_model_key, state, started_at)
        VALUES ('1', 'a', '${NEW}', 'in-progress', 1), ('1', 'a', 'openai:other', 'in-progress', 2)`,
    ),
  );
  const counts = { reconciled: 2, markedCompleted: 1, markedFailed: 1 };
  expect(reconcileInterruptedSwitches(semanticDbPath)).toEqual(counts);
  expect(readAll("SELECT state FROM vault_switch_history ORDER BY id")).toEqual([
    { state: "completed" },
    { state: "completed" },
    { state: "failed" },
  ]);
});

import { randomUUID } from "node:crypto";
import { readdirSync, statSync } from "node:fs";
import { basename, join } from "node:path";
import { fileURLToPath } from "node:url";
import { MessageChannel, type MessagePort } from "node:worker_threads";
import { afterAll, onTestFinished } from "vitest";
import type { ImportInput, ImportSource } from "../../../../../../shared/imports/import-input.ts";
import type { WorkerLogRecord } from "../../../../../../shared/logging/worker-log-record.ts";
import { ThreadPool } from "../../../../core/workers/thread-pool.ts";
import {
  createBlockFts,
  createVaultIndexes,
  createVaultTables,
} from "../../../../database/vault/schema/create-vault-schema.ts";
import { WorkerDbClient } from "../../../../database/worker/worker-db-client.ts";
import { tempFolder } from "../../../../libs/testing/temp-folder.ts";
import { recognise } from "../../recognition/recognise.ts";
import { DATASOURCE_ALIASES } from "../../shared/datasource-aliases.ts";
import type { ImportWorkerMessage } from "../import-progress-messages.ts";
import type { ImportWorkerResult, ImportWorkerSuccess } from "../import-worker-result.ts";
import type { ImportWorkerTask } from "../import-worker-task.ts";

const SCRIPT = fileURLToPath(new URL("../../../../../workers/import-worker.ts", import.meta.url));

/** What imports from a service sign in with. */
export const TEST_TOKEN = "token-of-ann";

// Most of the time goes into loading the importers.
let threads: ThreadPool<ImportWorkerTask, ImportWorkerResult> | undefined;
afterAll(() => threads?.destroy());

export interface TestVault {
  /** As its manifest has it, if there is one. */
  readonly id?: string;
  readonly client: WorkerDbClient;
  readonly folder: string;
  readonly dbPath: string;
}

/** An empty vault with its data folder, gone after the test. */
export async function createTestVault(): Promise<TestVault> {
  const folder = tempFolder();
  const dbPath = join(folder, "vault.db");
  const client = new WorkerDbClient({ dbPath });
  await client.connect();
  onTestFinished(() => client.close());
  createVaultTables(client.db);
  createVaultIndexes(client.db);
  createBlockFts(client.db);
  return { client, folder, dbPath };
}

export function importTask(
  { id: vaultId = "vault-1", folder, dbPath }: TestVault,
  input: Partial<ImportInput> = {},
  port?: MessagePort,
): ImportWorkerTask {
  const importId = randomUUID();
  const datasourceName = input.datasourceName ?? "test";
  return {
    taskId: importId,
    poolType: "plugin",
    executionContext: {
      userId: "ann",
      vaultId,
      vaultPath: folder,
      readablePaths: [folder],
      writablePaths: [folder],
      dbPath,
      tempDir: folder,
      importSourcePath: "",
      externalResourcesPath: "",
      resolvedCredentials: { "api-key": TEST_TOKEN },
    },
    data: {
      importId,
      vaultId,
      vaultPath: folder,
      importInput: {
        datasourceName,
        datastoreName: "Notes",
        datastoreDescription: "",
        importType: "manual",
        source: { type: "data", data: { pages: [] } },
        ...input,
      },
      pluginName: datasourceName,
      tempDbPath: join(folder, "imports", `${importId}.sqlite`),
      debug: false,
    },
    ...(port && { _progressPort: port }),
  };
}

/** Runs an import as the application does, in a thread. `answer` is asked at each of its messages. */
export async function runInThread(
  vault: TestVault,
  input: Partial<ImportInput>,
  answer: (message: ImportWorkerMessage, port: MessagePort) => void = () => {},
): Promise<{ readonly result: ImportWorkerResult; readonly messages: ImportWorkerMessage[] }> {
  threads ??= new ThreadPool<ImportWorkerTask, ImportWorkerResult>({ filename: SCRIPT, minThreads: 1 });
  const { port1, port2 } = new MessageChannel();
  const messages: ImportWorkerMessage[] = [];
  port1.on("message", (message: ImportWorkerMessage) => {
    messages.push(message);
    answer(message, port1);
  });
  try {
    const task = importTask(vault, input, port2);
    return { result: await threads.run(task, { transferList: [port2] }), messages };
  } finally {
    port1.close();
  }
}

/**
 * Imports a file, several of them or a folder as a user would, and again into the same datastore when that is named. Fails
 * when the form would refuse what was chosen, when a block shows a file that did not come along, or when several blocks
 * have the same name. A test whose source `hasCopies` means the last: one of each stays.
 */
export async function importInThread(
  vault: TestVault,
  datasourceName: string,
  path: string | readonly string[],
  datastoreId?: string,
  {
    hasCopies = false,
    pluginConfig = {},
  }: { readonly hasCopies?: boolean } & Pick<ImportInput, "pluginConfig"> = {},
): Promise<ImportWorkerSuccess> {
  if (!datastoreId) await refuseUnrecognised(datasourceName, typeof path === "string" ? [path] : path);
  const source = describeSource(path);
  const input = { datasourceName, source, pluginConfig, ...(datastoreId && { datastoreId }) };
  const { result, messages } = await runInThread(vault, input, ({ type }, port) => {
    if (type === "commit-gate-request") port.postMessage({ type: "commit-gate-proceed" });
  });
  if (!result.data.success) throw new Error(result.data.error.message);
  if (!hasCopies) refuseRepeatedNames(messages, result._workerLogs);
  refuseLostFiles(vault);
  return result.data;
}

async function refuseUnrecognised(datasourceName: string, paths: readonly string[]): Promise<void> {
  const kind = DATASOURCE_ALIASES.get(datasourceName) ?? datasourceName;
  const { exports, obstacle } = await recognise({ paths, kind });
  if (exports.length === 0) throw new Error(`The form would refuse this export: ${obstacle}`);
}

function refuseRepeatedNames(
  messages: readonly ImportWorkerMessage[],
  logs: readonly WorkerLogRecord[],
): void {
  const told = messages.flatMap((message) => (message.type === "log-record" ? message.record : []));
  if (!told.some(({ attributes }) => attributes?.code === "DUPLICATES_RESOLVED")) return;
  const names = logs.flatMap(({ attributes }) =>
    attributes?.stage === "duplicate-resolution" ? (attributes.source_uid ?? []) : [],
  );
  throw new Error(
    `Of blocks with the same \`source_uid\`, only one stays. Tell them apart, or say that the source \`hasCopies\`: ${names.join(", ")}`,
  );
}

function refuseLostFiles({ client, folder }: TestVault): void {
  const paths = readdirSync(join(folder, "datastores"), { recursive: true, encoding: "utf8" });
  const stored = new Set(paths.map((path) => basename(path)));
  const shown = client.db.all<{ uri: string }>(`
    SELECT DISTINCT value AS uri FROM block, json_tree(annotations_blocks) WHERE key = 'resource_uri'`);
  const lost = shown.map(({ uri }) => uri).filter((uri) => !stored.has(basename(uri)));
  if (lost.length === 0) return;
  throw new Error(`Blocks show files that the importer's \`getResources\` does not name: ${lost.join(", ")}`);
}

function describeSource(path: string | readonly string[]): ImportSource {
  const describeFile = (file: string) => ({ path: file, name: basename(file), size: statSync(file).size });
  if (typeof path !== "string") return { type: "files", files: path.map(describeFile) };
  return statSync(path).isDirectory() ? { type: "directory", path } : { type: "file", ...describeFile(path) };
}

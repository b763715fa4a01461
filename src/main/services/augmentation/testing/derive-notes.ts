// Started by a test as a process of its own, which may be killed in the middle of its work:
//   node derive-notes.ts FOLDER [WRITES]   derives all that the vault in the folder is owed, up to so many writes
import { appendFileSync, mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { AugmentationIpcChannel } from "../../../../../shared/channels/augmentation.ts";
import { CentralEventBus } from "../../../core/event-bus/central-event-bus.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { QueryConnection } from "../../../database/connection/query-connection.ts";
import { initializeDatabaseInfrastructure } from "../../../database/initialize-database-infrastructure.ts";
import { VAULT_MANIFEST_FILENAME } from "../../../filesystem/vaults/vault-manifest-filename.ts";
import { wait } from "../../../libs/wait.ts";
import { bindServices } from "../../testing/bind-services.ts";
import { AugmentationSubsystem } from "../augmentation-subsystem.ts";
import type { JobListResponse } from "../jobs/job-listing.ts";
import { TempDbConsumerRegistry } from "../jobs/temp-db-consumer-registry.ts";
import { NotesOperation, NotesRunner } from "./notes-operation.ts";

const [folder = "", lastWrite] = process.argv.slice(2);
const VAULT = "vault-1a";
process.env.TEST_HARNESS = "true";
OTelLoggerFactory.setLogLevel("error");

const dataPath = join(folder, "data");
mkdirSync(dataPath, { recursive: true });
writeFileSync(join(dataPath, VAULT_MANIFEST_FILENAME), JSON.stringify({ vaultId: VAULT }));
const databasePath = join(folder, VAULT, `${VAULT}.db`);
const vaults = {
  getActiveVaultId: () => VAULT,
  isBeingDeleted: () => false,
  getVaultService: () => ({ getVaultInfo: async () => ({ id: VAULT, dataPath, databasePath }) }),
};
bindServices({ VaultSubsystem: vaults });

let writes = 0;
const run = QueryConnection.prototype.run;
QueryConnection.prototype.run = function (query, ...parameters) {
  const result = run.call(this, query, ...parameters);
  writes += 1;
  if (writes === Number(lastWrite)) process.kill(process.pid, "SIGKILL");
  return result;
};

const runner = new NotesRunner();
runner.beforeNote = (note) => appendFileSync(join(folder, "derived.txt"), `${note}\n`);
const { connectionManager } = initializeDatabaseInfrastructure({
  appDataPath: folder,
  vaultsBasePath: folder,
});
const tempDbs = new TempDbConsumerRegistry({
  getVaultDatabase: () => connectionManager.getConnection(`${VAULT}.db`),
  logger: OTelLoggerFactory.getLogger("test"),
});
const subsystem = new AugmentationSubsystem(new CentralEventBus(), {
  connectionManager,
  tempDbs,
  operations: [async (host) => ({ operation: new NotesOperation(host), runner })],
  whenReady: async () => {},
});
await subsystem.initialize();

for (let isDone = false; !isDone; await wait(5)) {
  const answer = await subsystem.handleIpcRequest(AugmentationIpcChannel.GET_JOBS, { vaultId: VAULT });
  const { jobs } = (answer as { readonly data: JobListResponse }).data;
  // Otherwise they would go on after a while.
  for (const { jobId } of jobs.filter(({ status }) => status === "pending_resume")) {
    await subsystem.handleIpcRequest(AugmentationIpcChannel.RESUME_JOB, { vaultId: VAULT, jobId });
  }
  const hasEnded = jobs.length > 0 && jobs.every(({ status }) => /completed|failed|cancelled/.test(status));
  isDone = hasEnded && tempDbs.listWaitingConsumers(VAULT).length === 0;
}
await subsystem.shutdown();
process.exit(0);

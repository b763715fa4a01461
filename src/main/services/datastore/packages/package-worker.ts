import type { MessagePort } from "node:worker_threads";
import type {
  PackageTask,
  PackageTaskAnswer,
  PackageTaskFailure,
} from "../../../../workers/datastore-package-worker.ts";
import { locateWorkerScript } from "../../../core/workers/locate-worker-script.ts";
import { routeWorkerLogs } from "../../../core/workers/route-worker-logs.ts";
import { ThreadPool } from "../../../core/workers/thread-pool.ts";
import { isLogRecord } from "../../../core/workers/worker-result.ts";
import type {
  PackageTaskInput,
  PackageTaskName,
  PackageTaskResult,
} from "../../../features/import-v2/packages/package-tasks.ts";
import { ReconciliationCorruptionError } from "../../../features/import-v2/packages/reconciliation-corruption-error.ts";
import { ResourceIndexIntegrityError } from "../../../features/import-v2/packages/resource-index.ts";

const WORKER = locateWorkerScript("datastore-package-worker.ts");
const MAX_THREADS = 2;
const IDLE_TIMEOUT_MS = 10_000;
const KNOWN_ERRORS = [ReconciliationCorruptionError, ResourceIndexIntegrityError];

/** Does the work on the folders of datastores in threads, since it grows with their attachments. */
export class PackageWorker {
  readonly #threads: ThreadPool<PackageTask, PackageTaskAnswer>;

  constructor() {
    this.#threads = new ThreadPool({
      filename: WORKER,
      maxThreads: MAX_THREADS,
      idleTimeout: IDLE_TIMEOUT_MS,
    });
    this.#threads.on("message", (message) => {
      if (isLogRecord(message)) routeWorkerLogs("datastore-package", undefined, [message]);
    });
  }

  async run<Name extends PackageTaskName>(
    name: Name,
    input: PackageTaskInput<Name>,
    transferList: readonly MessagePort[] = [],
  ): Promise<PackageTaskResult<Name>> {
    const answer = await this.#threads.run({ name, input }, { transferList: [...transferList] });
    if ("failure" in answer) throw restoreError(answer.failure);
    return answer.result as PackageTaskResult<Name>;
  }

  /** Lets running tasks finish. */
  async shutdown(): Promise<void> {
    await this.#threads.close();
  }
}

function restoreError({ message, fields }: PackageTaskFailure): Error {
  const error = Object.assign(new Error(message), fields);
  const type = KNOWN_ERRORS.find(({ name }) => name === fields.name);
  return type ? Object.setPrototypeOf(error, type.prototype) : error;
}

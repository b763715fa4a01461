// Started by tests as a process of its own, which is killed in the middle of a deletion:
//   node doomed-deletion.ts FOLDER DATASTORE OPERATIONS   ends once the worker has done so many operations
import { openDeletions, VAULT } from "./open-deletions.ts";

const [folder = "", datastoreId, operations] = process.argv.slice(2);
const { deletions, workerPool } = await openDeletions(folder);

const { runTask } = workerPool;
let done = 0;
workerPool.runTask = async function (...task) {
  const result = await runTask.apply(this, task);
  done += 1;
  if (done === Number(operations)) process.kill(process.pid, "SIGKILL");
  return result as never;
};
await deletions.handleDeleteDatastore({ vaultId: VAULT, id: Number(datastoreId) });
await new Promise(() => {});

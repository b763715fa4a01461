// Started by tests as a process of its own, which is killed in the middle of its work:
//   node doomed-migration.ts FILE COUNT   migrates the vault of version 0, until the statement after so many
import { QueryConnection } from "../../../connection/query-connection.ts";
import { runMigrationPipelineTask } from "../run-migration-pipeline-task.ts";
import { planFor } from "./plan-for.ts";

const [dbPath = "", count] = process.argv.slice(2);
let left = Number(count);

const run = QueryConnection.prototype.run;
QueryConnection.prototype.run = function (query, ...parameters) {
  if (left === 0) process.kill(process.pid, "SIGKILL");
  left -= 1;
  return run.call(this, query, ...parameters);
};

await runMigrationPipelineTask(planFor({ dbPath, currentVersion: 0 }));

// Started by tests as a process of its own: starts the application up to the point where vaults can be used.
//   node start-once.ts FOLDER [TEXT]   with a text, kills itself as soon as a log line or SQL statement has it
import { mkdirSync } from "node:fs";
import { join } from "node:path";
import { OTelLoggerAdapter } from "../../../core/logging/otel-logger-adapter.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { QueryConnection } from "../../../database/connection/query-connection.ts";
import { MigrationPipelineStep } from "../../migration/migration-pipeline-step.ts";
import { bootstrapInfrastructure } from "../bootstrap-infrastructure.ts";
import { provideTestShell } from "./test-shell.ts";

const [folder = "", lastText] = process.argv.slice(2);

function dieAt(text: unknown): void {
  if (lastText && String(text).includes(lastText)) process.kill(process.pid, "SIGKILL");
}
for (const level of ["info", "warn"] as const) OTelLoggerAdapter.prototype[level] = dieAt;
const run = QueryConnection.prototype.run;
QueryConnection.prototype.run = function (query, ...parameters) {
  const result = run.call(this, query, ...parameters);
  dieAt(query);
  return result;
};
// What the migration worker logs arrives here.
process.stderr.write = (text: unknown) => {
  dieAt(text);
  return true;
};

mkdirSync(join(folder, "config/database"), { recursive: true });
const { database } = await bootstrapInfrastructure(provideTestShell(folder));
await new MigrationPipelineStep(OTelLoggerFactory.getLogger("kestrune.startup")).run();
await database.connectionManager.closeAllConnections();
database.quotaEnforcer.destroy();

// Started by tests as a process of its own, which is killed in the middle of its work:
//   node doomed-process.ts migrate FOLDER SQL DATABASE SCHEMA   brings it forward, up to the statement that begins so
//   node doomed-process.ts create FOLDER SQL                    creates actors.db, up to the statement that begins so
//   node doomed-process.ts write FOLDER                         adds rows for ever and names each that is stored
import { QueryConnection } from "../connection/query-connection.ts";
import { DatabaseAPI } from "../database-api.ts";
import { initializeActorsDatabase } from "../initialize-actors-database.ts";
import { initializeDatabaseInfrastructure } from "../initialize-database-infrastructure.ts";
import { appContext } from "./test-contexts.ts";

const [task, folder = "", lastStatement, database = "", schemaType = ""] = process.argv.slice(2);
const infrastructure = initializeDatabaseInfrastructure({ appDataPath: folder, vaultsBasePath: folder });

// Some steps announce what they remove on purpose.
console.warn = () => {};

const run = QueryConnection.prototype.run;
QueryConnection.prototype.run = function (query, ...parameters) {
  const result = run.call(this, query, ...parameters);
  if (lastStatement && String(query).trim().startsWith(lastStatement)) process.kill(process.pid, "SIGKILL");
  return result;
};

if (task === "migrate") await infrastructure.migrationManager.migrate(database, schemaType);
if (task === "create") await initializeActorsDatabase(new DatabaseAPI(appContext(), infrastructure));
if (task === "write") {
  const connection = infrastructure.connectionManager.getConnection("notes.db");
  connection.run("CREATE TABLE note (id INTEGER PRIMARY KEY, text TEXT NOT NULL)");
  for (let id = 1; ; id += 1) {
    connection.run("INSERT INTO note VALUES (?, ?)", id, "x".repeat(id % 5000));
    await new Promise((told) => process.stdout.write(`${id}\n`, told));
  }
}

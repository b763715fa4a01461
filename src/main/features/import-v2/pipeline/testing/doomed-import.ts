// Started by tests as a process of its own, which is killed while it imports:
//   node doomed-import.ts VAULT-FOLDER IMPORT-ID DATASTORE-GUID [FAULT-LABEL|SQL]
// Without a GUID it is a first import. It dies at the fault point, or before the statement that begins so. It tells when
// it begins to change the vault, and when it is done.
import { flushCompileCache } from "node:module";
import { WorkerDbClient } from "../../../../database/worker/worker-db-client.ts";
import { faultInjector } from "../../packages/fault-injector.ts";
import { PersistenceStage } from "../persistence-stage.ts";
import { NotesVault } from "./notes-import.ts";

// A killed process would not leave the next one what it has compiled.
flushCompileCache();

const [folder = "", importId, datastoreId, killAt] = process.argv.slice(2);

const pass = (point: string) => {
  if (killAt && point.startsWith(killAt)) process.kill(process.pid, "SIGKILL");
};
faultInjector.maybeThrow = pass;
const { execute: executeSql } = WorkerDbClient.prototype;
WorkerDbClient.prototype.execute = function (sql, args) {
  pass(sql);
  return executeSql.call(this, sql, args);
};

const tell = (text: string) => new Promise((told) => process.stdout.write(`${text}\n`, told));
const { execute } = PersistenceStage.prototype;
PersistenceStage.prototype.execute = async function (context) {
  await tell("writing");
  return execute.call(this, context);
};
console.log = () => {};
console.warn = () => {};

const vault = new NotesVault(folder);
await vault.client.connect();
await vault.import(datastoreId ? { datastoreId } : {}, importId);
await tell("done");

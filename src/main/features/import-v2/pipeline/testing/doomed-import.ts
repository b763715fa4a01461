// Started by tests as a process of its own, which is killed while it imports:
//   node doomed-import.ts VAULT-FOLDER IMPORT-ID DATASTORE-GUID
// Without a GUID it is a first import. It tells when it begins to change the vault, and when it is done.
import { flushCompileCache } from "node:module";
import { PersistenceStage } from "../persistence-stage.ts";
import { NotesVault } from "./notes-import.ts";

// A killed process would not leave the next one what it has compiled.
flushCompileCache();

const [folder = "", importId, datastoreId] = process.argv.slice(2);

const tell = (text: string) => new Promise((told) => process.stdout.write(`${text}\n`, told));
const { execute } = PersistenceStage.prototype;
PersistenceStage.prototype.execute = async function (context) {
  await tell("writing");
  return execute.call(this, context);
};
console.log = () => {};
console.warn = () => {};

const vault = new NotesVault(folder);
await vault.open();
await vault.import(datastoreId ? { datastoreId } : {}, importId);
await tell("done");

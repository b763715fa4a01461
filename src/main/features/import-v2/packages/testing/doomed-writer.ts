// Started by tests as a process of its own, which is killed at a point of the write path:
//   node doomed-writer.ts lock|commit|reconcile|compact DATASTORE-FOLDER FAULT-LABEL
import { acquireDatastoreLock } from "../datastore-write-lock.ts";
import { faultInjector } from "../fault-injector.ts";

const [task, datastoreDir = "", killAt] = process.argv.slice(2);

faultInjector.maybeThrow = (label) => {
  if (label === killAt) process.kill(process.pid, "SIGKILL");
};

const lock = { importId: "doomed" };
if (task === "lock") await (await acquireDatastoreLock(datastoreDir, lock)).release();

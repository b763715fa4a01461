// A thread of a test. It tries to take the writer lock of each folder named to it, and answers whether it did.
import { parentPort } from "node:worker_threads";
import { acquireDatastoreLock } from "../datastore-write-lock.ts";

parentPort?.on("message", (datastoreDir: string) => {
  acquireDatastoreLock(datastoreDir, { importId: "contender" }).then(
    () => parentPort?.postMessage("acquired"),
    (error: Error) => parentPort?.postMessage(error.message),
  );
});
parentPort?.postMessage("ready");

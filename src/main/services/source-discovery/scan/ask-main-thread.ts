/*
 * Stands in for the vault inside a scan thread by turning calls into messages on a port. Questions
 * get a number and a promise that waits until an answer with the same number comes back, in
 * whatever order. Events and denied permissions are only told, without an answer.
 */
import type { MessagePort } from "node:worker_threads";
import type { ScanConfidant } from "./discovery-scan-run.ts";
import type { ScanAnswer, ScanMessage, ScanQuestion } from "./scan-messages.ts";

/** Lets a scan in a thread work with the vault as if it were there. */
export function askMainThread(port: MessagePort): ScanConfidant {
  const waiting = new Map<number, PromiseWithResolvers<unknown>>();
  let questions = 0;
  port.on("message", ({ id, value, error }: ScanAnswer) => {
    // Only an undefined error means success, so a question that has no result still resolves, with
    // undefined.
    if (error === undefined) waiting.get(id)?.resolve(value);
    else waiting.get(id)?.reject(error);
    // Settled questions are let go, or the map would grow with every file of a long scan.
    waiting.delete(id);
  });
  const tell = (message: ScanMessage) => port.postMessage(message);
  const ask = (question: ScanQuestion): Promise<never> => {
    const answer = Promise.withResolvers<unknown>();
    questions += 1;
    // Entered before the question is sent, so its answer can't find the place empty.
    waiting.set(questions, answer);
    tell({ type: "question", id: questions, question });
    // "never" fits every return type, which lets one function serve all the methods below. The
    // compiler therefore checks none of the answers.
    return answer.promise as Promise<never>;
  };
  return {
    ledger: {
      getProvenanceFastPath: (...parameters) => ask({ name: "getProvenanceFastPath", parameters }),
      upsertFinding: (...parameters) => ask({ name: "upsertFinding", parameters }),
      upsertProvenance: (...parameters) => ask({ name: "upsertProvenance", parameters }),
      updateScanProgress: (...parameters) => ask({ name: "updateScanProgress", parameters }),
    },
    resolve: (...parameters) => ask({ name: "resolve", parameters }),
    emit: (eventName, payload) => tell({ type: "event", eventName, payload }),
    onPermissionDenied: () => tell({ type: "permission-denied" }),
  };
}

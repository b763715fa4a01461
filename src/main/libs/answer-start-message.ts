import { type MessagePort, parentPort } from "node:worker_threads";

export interface WorkerStartMessage<WorkerData> {
  readonly type: "start";
  readonly data: {
    /** Answers questions to the main part. */
    readonly port: MessagePort;
    readonly workerData: WorkerData;
  };
}

/** Lets a worker script begin when the main part says so. The result is its only message; a failure ends the thread. */
export function answerStartMessage<WorkerData>(
  work: (workerData: WorkerData, port: MessagePort) => unknown,
): void {
  parentPort?.once("message", async ({ data }: WorkerStartMessage<WorkerData>) => {
    const result = await work(data.workerData, data.port);
    parentPort?.postMessage(result);
  });
}

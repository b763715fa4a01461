/*
 * Starts a worker script with the application's facade settings and hands it one end of a message
 * channel. The worker's first message becomes the result, while its requests come in through the
 * channel and are answered by handleFetchFromMain. An error or an exit before that message
 * rejects.
 */
import { MessageChannel, type MessagePort, Worker, type WorkerOptions } from "node:worker_threads";
import { createWorkerFacadeConfig, getAppFacade } from "../../core/platform/app-facade.ts";
import { locateWorkerScript } from "../../core/workers/locate-worker-script.ts";
import type { WorkerStartMessage } from "../../libs/answer-start-message.ts";
import { handleFetchFromMain } from "./handle-fetch-from-main.ts";

interface FetchRequest {
  readonly type: string;
  /**
   * The requestId goes back unchanged, so the worker can match the reply to its question.
   */
  readonly data: { readonly requestId: unknown; readonly methodName: string; readonly params: unknown };
}

const SCRIPT_ENDING = ".ts";

/**
 * Runs a worker script of the application and resolves with its first message. The thread ends by itself. Until then it
 * may ask the main part for what it can't do.
 */
export async function runWorkerThread<Result>(
  scriptName: string,
  { workerData, ...options }: WorkerOptions & { readonly workerData?: object } = {},
): Promise<Result> {
  // The facade settings come last, so a field of the same name in the caller's data can't replace
  // them.
  const data = { ...workerData, shellFacadeConfig: createWorkerFacadeConfig() };
  const worker = new Worker(locateScript(scriptName), { ...options, workerData: data });
  const result = new Promise<Result>((resolve, reject) => {
    worker.once("message", (message: Result) => {
      console.log("Worker message received", scriptName);
      resolve(message);
    });
    worker.on("error", (error) => {
      console.error("Worker error", scriptName, error);
      reject(error);
    });
    // A promise settles only once, so this has no effect after a message or an error. It matters
    // for a thread that ended before either, even with code 0.
    worker.on("exit", (code) => {
      if (code === 0) return reject(new Error("Worker ended without a result"));
      console.error(`Worker stopped with exit code ${code}`, scriptName);
      reject(new Error(`Worker stopped with exit code ${code}`));
    });
  });
  const { port1, port2 } = new MessageChannel();
  // The listeners are in place before the worker gets its port.
  answerRequests(port1, scriptName);
  const start: WorkerStartMessage<typeof data> = { type: "start", data: { port: port2, workerData: data } };
  // A port can't be copied, only handed over; without the transfer list postMessage would throw.
  worker.postMessage(start, [port2]);
  return result;
}

function locateScript(name: string): string {
  // "asking" and "asking.ts" lead to the same script.
  const fileName = name.endsWith(SCRIPT_ENDING) ? name : name + SCRIPT_ENDING;
  return locateWorkerScript(fileName, getAppFacade().app.getAppPath());
}

function answerRequests(port: MessagePort, scriptName: string): void {
  port.on("messageerror", (error) => console.error("Worker port message error", scriptName, error));
  port.on("close", () => console.log("Worker port closed", scriptName));
  // Requests don't wait for each other, so replies may leave in another order than the questions
  // came.
  port.on("message", async ({ type, data }: FetchRequest) => {
    if (type !== "fetchFromMain") {
      console.error(`Unknown "message.type" => "${type}"`);
      return;
    }
    const { requestId, methodName, params } = data;
    // Progress comes many times a second.
    if (methodName !== "updateToastMessage") console.log("Worker request", scriptName, methodName);
    // A failure is sent as a reply too, or the worker would wait for it in vain. This includes a
    // result that can't be cloned for the port.
    try {
      const result = await handleFetchFromMain(methodName, params);
      port.postMessage({ type: "fetchResponse", data: { type: "result", requestId, result } });
    } catch (error) {
      console.error("Worker request failed", scriptName, methodName, error);
      port.postMessage({ type: "fetchResponse", data: { type: "error", requestId, error } });
    }
  });
}

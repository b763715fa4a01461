// In a thread of its own, so that it takes no time of the main thread: a service for embeddings whose vectors are
// ready-made. Tells its port.
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { json } from "node:stream/consumers";
import { parentPort, workerData } from "node:worker_threads";

const { dimension } = workerData as { readonly dimension: number };
const answers = new Map<number, string>();

function answerOf(count: number): string {
  const data = Array.from({ length: count }, (_, index) => {
    const embedding = Array.from({ length: dimension }, () => Math.round((Math.random() - 0.5) * 1e4) / 1e5);
    return { object: "embedding", index, embedding };
  });
  return JSON.stringify({ object: "list", model: "small", data, usage: { prompt_tokens: 1 } });
}

const server = createServer(async (request, response) => {
  const { input } = (await json(request)) as { readonly input: readonly string[] };
  const answer = answers.get(input.length) ?? answerOf(input.length);
  answers.set(input.length, answer);
  response.writeHead(200, { "content-type": "application/json" }).end(answer);
});
server.listen(0, "127.0.0.1", () => parentPort?.postMessage((server.address() as AddressInfo).port));

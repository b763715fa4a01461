import { randomBytes } from "node:crypto";
import type { IncomingMessage, ServerResponse } from "node:http";
import { text } from "node:stream/consumers";
import type { OriginServer } from "../browser/origin-server.ts";
import { LARGE_MESSAGES_PATH } from "./bridge-script.ts";

const KEPT_MS = 60_000;

/**
 * What is too large for the debugging pipe goes over the loopback, in both directions; the pipe then carries
 * only the path at which it waits.
 */
export class LargeMessages {
  readonly #messages = new Map<string, string>();

  constructor(server: OriginServer) {
    server.serveBelow(LARGE_MESSAGES_PATH, (request, response) => this.#serve(request, response));
  }

  put(message: string): string {
    const path = LARGE_MESSAGES_PATH + randomBytes(16).toString("hex");
    this.#messages.set(path, message);
    // A page that was left in the meantime never asks for it.
    setTimeout(() => this.#messages.delete(path), KEPT_MS).unref();
    return path;
  }

  take(path: string): string | undefined {
    const message = this.#messages.get(path);
    this.#messages.delete(path);
    return message;
  }

  async #serve(request: IncomingMessage, response: ServerResponse): Promise<void> {
    if (request.method === "POST") {
      response.end(this.put(await text(request)));
      return;
    }
    const message = this.take(request.url ?? "");
    response.writeHead(message === undefined ? 404 : 200, { "cache-control": "no-store" }).end(message);
  }
}

import { randomBytes } from "node:crypto";
import type { OriginServer } from "../browser/origin-server.ts";

const FOLDER = "/messages/";
const KEPT_MS = 60_000;

/** Offers messages that are too large for the debugging pipe to the page, which fetches each once. */
export class LargeMessages {
  readonly #messages = new Map<string, string>();

  constructor(server: OriginServer) {
    server.serveBelow(FOLDER, ({ url = "" }, response) => {
      const message = this.#messages.get(url);
      this.#messages.delete(url);
      response.writeHead(message === undefined ? 404 : 200, { "cache-control": "no-store" }).end(message);
    });
  }

  /** Answers the path at which the message waits. */
  offer(message: string): string {
    const path = FOLDER + randomBytes(16).toString("hex");
    this.#messages.set(path, message);
    // A page that was left in the meantime never asks for it.
    setTimeout(() => this.#messages.delete(path), KEPT_MS).unref();
    return path;
  }
}

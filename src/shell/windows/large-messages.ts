import { randomBytes } from "node:crypto";
import type { OriginServer } from "../browser/origin-server.ts";

type MessagePart = string | Uint8Array;

const FOLDER = "/messages/";
const KEPT_MS = 60_000;

/** Offers messages that are too large for the debugging pipe to the page, which fetches each once. */
export class LargeMessages {
  readonly #messages = new Map<string, readonly MessagePart[]>();

  constructor(server: OriginServer) {
    server.serveBelow(FOLDER, ({ url = "" }, response) => {
      const parts = this.#messages.get(url);
      this.#messages.delete(url);
      response.writeHead(parts ? 200 : 404, { "cache-control": "no-store" });
      for (const part of parts ?? []) response.write(part);
      response.end();
    });
  }

  /** Answers the path at which the message waits. */
  offer(...parts: readonly MessagePart[]): string {
    const path = FOLDER + randomBytes(16).toString("hex");
    this.#messages.set(path, parts);
    // A page that was left in the meantime never asks for it.
    setTimeout(() => this.#messages.delete(path), KEPT_MS).unref();
    return path;
  }
}

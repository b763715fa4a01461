import { randomUUID } from "node:crypto";
import type { Socket } from "node:net";
import type { BridgeResponse } from "../../../../../shared/mcp-bridge/bridge-request.ts";
import { McpLineBuffer } from "../../../../../shared/mcp-bridge/mcp-line-buffer.ts";

/** One program that has connected. */
export class BridgeConnection {
  readonly id = randomUUID();
  readonly lines = new McpLineBuffer();
  /** Complete lines that nobody has looked at. */
  readonly unheard: string[] = [];
  isBeingHeard = false;
  readonly socket: Socket;
  readonly #end = new AbortController();
  /** Aborts when the program has disconnected. */
  readonly disconnected = this.#end.signal;
  /** Whether it has shown the token. */
  isKnown = false;
  hasSentNonsense = false;

  constructor(socket: Socket) {
    this.socket = socket;
  }

  end(): void {
    this.#end.abort();
  }

  /** Whoever doesn't read its answers is not listened to until it does. */
  send(response: BridgeResponse): void {
    const { socket } = this;
    if (socket.destroyed || socket.write(`${JSON.stringify(response)}\n`) || socket.isPaused()) return;
    socket.pause();
    socket.once("drain", () => socket.resume());
  }
}

import { McpLineBuffer } from "../../shared/mcp-bridge/mcp-line-buffer.ts";
import { BridgeError, McpErrorCode } from "./bridge-error.ts";
import { logFailure, logInfo } from "./log.ts";

export type McpMethodHandler = (params: unknown) => Promise<unknown>;

interface Message {
  readonly id?: string | number | null;
  readonly method?: string;
  readonly params?: unknown;
}

/** Speaks with the AI client that has started this program: one JSON text per line. */
export class StdioTransport {
  readonly #handlers = new Map<string, McpMethodHandler>();
  readonly #onEnd: () => void;

  constructor(onEnd: () => void) {
    this.#onEnd = onEnd;
  }

  registerHandler(method: string, handler: McpMethodHandler): void {
    this.#handlers.set(method, handler);
  }

  start(): void {
    const lines = new McpLineBuffer();
    process.stdin.on("data", (chunk: Buffer) => {
      for (const line of lines.push(chunk)) void this.#handleLine(line);
    });
    process.stdin.on("end", () => {
      logInfo("STDIO closed, shutting down");
      this.#onEnd();
    });
    // Nobody reads any more.
    process.stdout.on("error", this.#onEnd);
  }

  sendResult(id: Message["id"], result: unknown): void {
    this.#send({ id, result });
  }

  sendError(id: Message["id"], code: number, message: string, data?: unknown): void {
    this.#send({ id, error: { code, message, data } });
  }

  #send(answer: object): void {
    process.stdout.write(`${JSON.stringify({ jsonrpc: "2.0", ...answer })}\n`);
  }

  async #handleLine(line: string): Promise<void> {
    let message: Message;
    try {
      message = Object(JSON.parse(line));
    } catch (error) {
      logFailure("Failed to parse MCP message", error);
      return;
    }
    const { id, method = "", params } = message;
    if (!("id" in message)) {
      logInfo(`Received notification: ${method}`);
      return;
    }
    logInfo(`Received request: ${method}`, { id });
    const handler = this.#handlers.get(method);
    if (!handler) {
      this.sendError(id, McpErrorCode.METHOD_NOT_FOUND, `Method not found: ${method}`);
      return;
    }
    try {
      this.sendResult(id, await handler(params));
    } catch (error) {
      logFailure(`Handler error for ${method}`, error);
      const code = error instanceof BridgeError ? error.mcpCode : McpErrorCode.INTERNAL_ERROR;
      this.sendError(id, code, error instanceof Error ? error.message : "Internal error");
    }
  }
}

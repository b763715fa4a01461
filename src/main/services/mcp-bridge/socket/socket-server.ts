import { existsSync, unlinkSync } from "node:fs";
import { createServer, type Server, type Socket } from "node:net";
import { setTimeout as wait } from "node:timers/promises";
import {
  BridgeErrorCode,
  type BridgeRequest,
  type BridgeResponse,
} from "../../../../../shared/mcp-bridge/bridge-request.ts";
import { getTimeoutForMethod } from "../../../../../shared/mcp-bridge/bridge-timeouts.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { hasErrorCode } from "../../../libs/has-error-code.ts";
import { messageOf } from "../../../libs/message-of.ts";
import { BridgeConnection } from "./bridge-connection.ts";
import { isAuthorized } from "./bridge-token.ts";
import { parseBridgeRequest } from "./parse-bridge-request.ts";

export interface BridgeRequestContext {
  readonly traceId: string;
  readonly connectionId: string;
  readonly method: string;
  /** What the AI client calls itself. */
  readonly clientName?: string | undefined;
  /** Aborts when the program that has asked is gone. */
  readonly disconnected: AbortSignal;
}

/** An answer of nothing is one too. */
export type BridgeHandler = (payload: unknown, context: BridgeRequestContext) => Promise<unknown>;

export interface SocketServerConfig {
  readonly socketPath: string;
  /** Holds as long as the provider gives none. */
  readonly token: string;
  readonly tokenProvider?: () => string | undefined;
  onStart?(): void;
  onStop?(reason: string): void;
  onConnectionOpen?(connectionId: string): void;
  onConnectionClose?(connectionId: string, reason?: string): void;
  onAuthFailed?(connectionId: string, reason: string): void;
  /** Also for requests that are refused then. */
  onRequestReceived?(context: BridgeRequestContext): void;
  onResponseSent?(context: BridgeRequestContext, success: boolean, durationMs: number): void;
  onError?(error: unknown, context: BridgeRequestContext): void;
}

type Outcome = Pick<BridgeResponse, "result" | "error">;

const TIMED_OUT = Symbol("timed out");

/** A program that fills up the application's memory or takes all its files has to leave. */
const LONGEST_LINE_BYTES = 4 * 1024 * 1024;
const MOST_CONNECTIONS = 200;
const PAUSE_AFTER_REFUSAL_MS = 20;

const logger = OTelLoggerFactory.getLogger("kestrune.mcp-bridge.socket-server");

/** Answers programs on this computer that know the token. */
export class SocketServer {
  readonly #config: SocketServerConfig;
  readonly #handlers = new Map<string, BridgeHandler>();
  readonly #connections = new Map<string, BridgeConnection>();
  #listener: Server | undefined;
  #calm: Promise<void> = Promise.resolve();

  constructor(config: SocketServerConfig) {
    this.#config = config;
  }

  registerHandler(method: string, handler: BridgeHandler): void {
    this.#handlers.set(method, handler);
  }

  getConnectionCount(): number {
    return this.#connections.size;
  }

  isRunning(): boolean {
    return this.#listener !== undefined;
  }

  getTimeoutForMethod(method: string): number {
    return getTimeoutForMethod(method);
  }

  async start(): Promise<void> {
    if (this.#listener) return;
    const { socketPath } = this.#config;
    removeStaleSocket(socketPath);
    try {
      await this.#listen();
    } catch (error) {
      if (!hasErrorCode(error, "EADDRINUSE")) throw error;
      removeStaleSocket(socketPath);
      await this.#listen().catch((cause: unknown) => {
        if (!hasErrorCode(cause, "EADDRINUSE")) throw cause;
        const message = `MCP bridge address ${socketPath} is already in use by another instance; skipping bridge server start.`;
        throw new Error(message, { cause });
      });
    }
  }

  async stop(reason: string): Promise<void> {
    const listener = this.#listener;
    if (!listener) return;
    for (const connection of this.#connections.values()) this.#drop(connection, "Server stopping");
    await new Promise((resolve) => listener.close(resolve));
    // Somebody else may have stopped it meanwhile.
    if (this.#listener !== listener) return;
    this.#listener = undefined;
    this.#config.onStop?.(reason);
  }

  #listen(): Promise<void> {
    const { socketPath } = this.#config;
    const listener = createServer((socket) => this.#handleConnection(socket));
    this.#listener = listener;
    const { promise, resolve, reject } = Promise.withResolvers<void>();
    const fail = (error: Error) => {
      logger.error("[SocketServer] Server error:", { error });
      if (this.#listener === listener) this.#listener = undefined;
      reject(error);
    };
    listener.once("error", fail);
    listener.listen(socketPath, () => {
      listener.off("error", fail);
      listener.on("error", (error) => logger.error("[SocketServer] Server runtime error:", { error }));
      logger.info(`[SocketServer] Listening on ${socketPath}`);
      this.#config.onStart?.();
      resolve();
    });
    return promise;
  }

  #handleConnection(socket: Socket): void {
    const connection = new BridgeConnection(socket);
    const { id, lines } = connection;
    this.#connections.set(id, connection);
    socket.on("close", () => this.#forget(id));
    socket.on("error", (error) => {
      logger.warn(`[SocketServer] Connection ${id} error:`, { error });
      this.#forget(id, error.message);
    });
    this.#config.onConnectionOpen?.(id);
    this.#makeRoom(connection);
    socket.on("data", (chunk: Buffer) => {
      connection.unheard.push(...lines.push(chunk));
      if (!connection.isBeingHeard) void this.#hear(connection);
      if (lines.pendingBytes > LONGEST_LINE_BYTES) this.#drop(connection, "Request too long");
    });
  }

  /** A program that has never shown the token keeps nobody out. */
  #makeRoom(newcomer: BridgeConnection): void {
    if (this.#connections.size <= MOST_CONNECTIONS) return;
    const stranger = [...this.#connections.values()].find(({ isKnown }) => !isKnown);
    this.#drop(stranger ?? newcomer, "Too many connections");
  }

  #drop({ id, lines, socket }: BridgeConnection, reason: string): void {
    this.#forget(id, reason);
    lines.clear();
    socket.destroy();
  }

  #forget(connectionId: string, reason?: string): void {
    const connection = this.#connections.get(connectionId);
    if (!connection) return;
    this.#connections.delete(connectionId);
    this.#config.onConnectionClose?.(connectionId, reason);
    connection.end();
  }

  /** Requests don't wait for each other's answers, but whoever sends what is refused has to wait after each. */
  async #hear(connection: BridgeConnection): Promise<void> {
    const { socket, unheard } = connection;
    connection.isBeingHeard = true;
    while (unheard.length > 0 && !socket.destroyed) {
      if (this.#handleMessage(connection, unheard.shift()!)) continue;
      socket.pause();
      await this.#calmDown();
      socket.resume();
    }
    connection.isBeingHeard = false;
  }

  /** One after the other, however many there are: the application has better things to do than to refuse. */
  #calmDown(): Promise<void> {
    this.#calm = this.#calm.then(() => wait(PAUSE_AFTER_REFUSAL_MS, undefined, { ref: false }));
    return this.#calm;
  }

  /** Whether it was a request of somebody who may ask. */
  #handleMessage(connection: BridgeConnection, line: string): boolean {
    const startedAt = performance.now();
    const request = parseBridgeRequest(line);
    if (!request) {
      // Once is enough: whoever sends nonsense may send much of it.
      if (!connection.hasSentNonsense) logger.warn("[SocketServer] Invalid JSON-RPC request");
      connection.hasSentNonsense = true;
      return false;
    }
    const { id, method, params } = request;
    const { traceId, clientName } = params;
    const { id: connectionId, disconnected } = connection;
    const context: BridgeRequestContext = { traceId, connectionId, method, clientName, disconnected };
    const finish = (outcome: Outcome) => {
      connection.send({ jsonrpc: "2.0", id, ...outcome });
      this.#config.onResponseSent?.(context, !outcome.error, Math.round(performance.now() - startedAt));
    };
    try {
      this.#config.onRequestReceived?.(context);
      if (this.#isAuthorized(request)) {
        connection.isKnown = true;
        void this.#answer(params.payload, context).then(finish).catch(reportFailure);
        return true;
      }
      this.#config.onAuthFailed?.(connection.id, "Invalid token");
      finish(fail(BridgeErrorCode.UNAUTHORIZED, "Invalid or missing authorization token"));
    } catch (error) {
      reportFailure(error);
    }
    return false;
  }

  #isAuthorized({ params }: BridgeRequest): boolean {
    const { token, tokenProvider } = this.#config;
    return isAuthorized(params.authorization, tokenProvider?.() ?? token);
  }

  async #answer(payload: unknown, context: BridgeRequestContext): Promise<Outcome> {
    const { method } = context;
    const handler = this.#handlers.get(method);
    if (!handler) return fail(BridgeErrorCode.INVALID_INPUT, `Unknown method: ${method}`);
    const timeoutMs = getTimeoutForMethod(method);
    const timeout = Promise.withResolvers<typeof TIMED_OUT>();
    const timer = setTimeout(() => timeout.resolve(TIMED_OUT), timeoutMs);
    try {
      const result = await Promise.race([handler(payload, context), timeout.promise]);
      if (result !== TIMED_OUT) return { result };
      return fail(BridgeErrorCode.TIMEOUT, `Operation '${method}' timed out after ${timeoutMs}ms`);
    } catch (error) {
      logger.error(`[SocketServer] Handler error for ${method}:`, { error });
      this.#config.onError?.(error, context);
      return fail(BridgeErrorCode.INTERNAL, "An internal error occurred");
    } finally {
      clearTimeout(timer);
    }
  }
}

function reportFailure(error: unknown): void {
  logger.error("[SocketServer] Error handling message:", { error });
}

function fail(code: BridgeErrorCode, message: string): Outcome {
  return { error: { code, message } };
}

/** A crashed application leaves its socket behind. Named pipes go with their process. */
function removeStaleSocket(socketPath: string): void {
  if (process.platform === "win32" || !existsSync(socketPath)) return;
  try {
    unlinkSync(socketPath);
  } catch (error) {
    logger.warn(`[auth] Failed to cleanup stale socket: ${messageOf(error)}`);
  }
}

/*
 * Exchanges JSON lines with a child process over its stdin and stdout. A request waits in a map
 * under its id until an answer, a timeout or the end of its process settles it; other incoming
 * messages go to the handler for notifications or for the program's own requests. `start` must
 * come before anything is sent. One child is held at a time, and events of a child are compared
 * with the held one, so a stopped process can't disturb its successor. A child that ended by
 * itself stays held together with the reason until `stop`, and requests fail with that reason
 * meanwhile.
 */
import { finished } from "node:stream/promises";
import { setTimeout as wait } from "node:timers/promises";
import { McpLineBuffer } from "../../../../../../shared/mcp-bridge/mcp-line-buffer.ts";
import { isRecord, type PlainRecord } from "../../../../../../shared/values.ts";
import { messageOf } from "../../../../libs/message-of.ts";
import { type ProcessAdapter, type ProcessHandle, systemProcessAdapter } from "./process-adapter.ts";

export interface CodexAppServerClientOptions {
  readonly executablePath: string;
  readonly appServerArgs?: readonly string[];
  readonly cwd?: string | undefined;
  /** All that the program gets. */
  readonly env: Readonly<Record<string, string>>;
  readonly processAdapter?: ProcessAdapter | undefined;
  readonly requestTimeoutMs?: number;
}

export interface CodexNotification {
  readonly method: string;
  readonly params?: unknown;
}

export interface CodexServerRequest extends CodexNotification {
  readonly id: unknown;
}

export interface CodexClientIdentity {
  readonly clientName?: string;
  readonly clientTitle?: string;
  readonly clientVersion?: string;
  readonly experimentalApi?: boolean;
}

/**
 * The child is kept because requests of a stopped process may still be pending when the next one
 * runs; its exit must reject only its own.
 */
interface PendingRequest {
  readonly child: ProcessHandle;
  readonly timeout: NodeJS.Timeout;
  resolve(result: unknown): void;
  reject(error: Error): void;
}

const REQUEST_TIMEOUT_MS = 60_000;
const KILLED_AFTER_MS = 3_000;
/**
 * Used for both orders of events: how long an exit is waited for after the output closed, and how
 * long the output after an exit.
 */
const LAST_WORDS_MS = 1_000;
/** A program that fills up the application's memory has to leave. */
const LONGEST_LINE_BYTES = 32 * 1024 * 1024;
const INTERNAL_ERROR = -32603;

/**
 * Speaks with one Codex program, started for one short task: a JSON text a line, in both directions. It gives no meaning
 * to what the program tells and asks.
 */
export class CodexAppServerClient {
  readonly options: CodexAppServerClientOptions;
  #child: ProcessHandle | undefined;
  /** Why the held program is no longer there. */
  #end: Error | undefined;
  /**
   * Not reset by `start`: requests of the previous child can still be in the map, and a reused id
   * would overwrite them.
   */
  #nextId = 1;
  readonly #pending = new Map<unknown, PendingRequest>();
  #notificationHandler: ((notification: CodexNotification) => void) | undefined;
  #serverRequestHandler: ((request: CodexServerRequest) => Promise<unknown>) | undefined;
  #endHandler: ((reason: Error) => void) | undefined;

  constructor(options: CodexAppServerClientOptions) {
    this.options = options;
  }

  onNotification(handler: (notification: CodexNotification) => void): void {
    this.#notificationHandler = handler;
  }

  /** The handler's value is the answer, and what it throws an error answer. */
  onServerRequest(handler: (request: CodexServerRequest) => Promise<unknown>): void {
    this.#serverRequestHandler = handler;
  }

  /** For a program that ends without having been stopped, once all that it has said was read. */
  onEnd(handler: (reason: Error) => void): void {
    this.#endHandler = handler;
  }

  /**
   * Does nothing while a child is held, even one that has ended; a restart needs `stop` first.
   */
  start(): void {
    if (this.#child) return;
    const { processAdapter = systemProcessAdapter, appServerArgs = [], ...rest } = this.options;
    const { executablePath, cwd, env } = rest;
    const child = processAdapter.spawn({ executablePath, args: ["app-server", ...appServerArgs], cwd, env });
    this.#child = child;
    this.#end = undefined;
    // A failed spawn reports an error and perhaps no exit, so both events lead to the same place,
    // where the first reason wins.
    child.on("error", (error) => this.#endChild(child, error));
    child.on("exit", (code, signal) => this.#endChild(child, new Error(describeExit(code, signal))));
    // A program that is gone reads nothing more. That it is gone is reported above.
    child.stdin.on("error", () => {});
    this.#readOutput(child);
  }

  /**
   * `initialized` is sent only after the program has answered; when the request fails, it is left
   * out.
   */
  async initialize(identity: CodexClientIdentity = {}): Promise<unknown> {
    const { clientName = "kestrune", clientTitle = "Kestrune", clientVersion = "0.1.0" } = identity;
    const result = await this.request("initialize", {
      clientInfo: { name: clientName, title: clientTitle, version: clientVersion },
      capabilities: { experimentalApi: identity.experimentalApi ?? false },
    });
    this.notify("initialized", {});
    return result;
  }

  getAuthStatus(): Promise<unknown> {
    return this.request("getAuthStatus", { includeToken: false, refreshToken: false });
  }

  startThread(params: PlainRecord): Promise<unknown> {
    return this.request("thread/start", params);
  }

  startTurn(params: PlainRecord): Promise<unknown> {
    return this.request("turn/start", params);
  }

  interruptTurn(threadId: string, turnId: string): Promise<unknown> {
    return this.request("turn/interrupt", { threadId, turnId });
  }

  listModels(params: PlainRecord = {}): Promise<unknown> {
    return this.request("model/list", params);
  }

  /**
   * Being async, it turns a missing or ended child into a rejection instead of a throw. After a
   * timeout the entry is gone, so a late answer finds nothing and is dropped.
   */
  async request(method: string, params: unknown): Promise<unknown> {
    const child = this.#requireChild();
    if (this.#end) throw this.#end;
    const id = this.#nextId++;
    const { promise, resolve, reject } = Promise.withResolvers<unknown>();
    const timeout = setTimeout(() => {
      this.#pending.delete(id);
      reject(new Error(`codex app-server request timed out: ${method}`));
    }, this.options.requestTimeoutMs ?? REQUEST_TIMEOUT_MS);
    this.#pending.set(id, { child, timeout, resolve, reject });
    this.#write({ method, id, params });
    return promise;
  }

  /**
   * Throws at once when no child is held. For a child that has ended, the write is lost silently.
   */
  notify(method: string, params: unknown): void {
    this.#write({ method, params });
  }

  /** Whoever doesn't end when asked to is killed. */
  stop(): void {
    const child = this.#child;
    if (!child) return;
    // Letting go first makes the child's further lines, answers and end go unreported. Its pending
    // requests stay until it exits or they time out.
    this.#child = undefined;
    if (this.#end) return;
    child.kill("SIGTERM");
    // The timer doesn't keep the application alive; if that exits sooner, this kill is not sent.
    const timer = setTimeout(() => child.kill("SIGKILL"), KILLED_AFTER_MS).unref();
    child.on("exit", () => clearTimeout(timer));
  }

  #requireChild(): ProcessHandle {
    if (!this.#child) throw new Error("codex app-server client has not been started");
    return this.#child;
  }

  #write(message: PlainRecord): void {
    this.#requireChild().stdin.write(`${JSON.stringify(message)}\n`);
  }

  #readOutput(child: ProcessHandle): void {
    const lines = new McpLineBuffer();
    child.stdout.on("data", (chunk: Buffer) => {
      for (const line of lines.push(chunk)) {
        // Nobody listens to a program that was stopped, but one that can't write wouldn't end.
        if (child === this.#child) this.#readLine(child, line);
      }
      // Looks at the unfinished rest after each chunk. Exactly 33,554,432 bytes still pass, one
      // more ends the program.
      if (lines.pendingBytes <= LONGEST_LINE_BYTES) return;
      lines.clear();
      this.#giveUp(child, "codex app-server sent a line without an end");
    });
    child.stdout.on("end", async () => {
      // Output often closes just before the exit is reported. The pause lets the exit, which knows
      // the code, give the reason; `#giveUp` then finds `#end` set and does nothing.
      await wait(LAST_WORDS_MS, undefined, { ref: false });
      this.#giveUp(child, "codex app-server closed its output");
    });
  }

  /** Ends a program from which nothing more can be heard. */
  #giveUp(child: ProcessHandle, reason: string): void {
    if (child !== this.#child || this.#end) return;
    // Recorded before the kill, otherwise the reason would become the exit by SIGKILL.
    this.#endChild(child, new Error(reason));
    child.kill("SIGKILL");
  }

  #readLine(child: ProcessHandle, line: string): void {
    let message: unknown;
    try {
      message = JSON.parse(line);
    } catch {
      const params = { message: "Malformed codex app-server JSON line ignored" };
      this.#notificationHandler?.({ method: "warning", params });
      return;
    }
    if (!isRecord(message)) return;
    const { id, method, params } = message;
    // Answers are sorted out first, by an id together with `result` or `error`. Keys are tested
    // with `in`, so `{"id":0,"method":"x"}` counts as a question in spite of its id 0, and a null
    // result still settles its request.
    if ("id" in message && ("result" in message || "error" in message)) this.#settle(message);
    else if (typeof method !== "string") return;
    else if ("id" in message) void this.#answer(child, { id, method, params });
    else this.#notificationHandler?.({ method, params });
  }

  #settle({ id, result, error }: PlainRecord): void {
    const request = this.#pending.get(id);
    if (!request) return;
    this.#pending.delete(id);
    clearTimeout(request.timeout);
    // An `error` of null counts as success, like a missing one.
    if (error == null) request.resolve(result);
    else request.reject(new Error(isRecord(error) ? String(error.message) : String(error)));
  }

  /**
   * Not awaited by the reader, so several questions can be open at once and be answered out of
   * order.
   */
  async #answer(child: ProcessHandle, request: CodexServerRequest): Promise<void> {
    const { id, method } = request;
    const send = (answer: PlainRecord) => {
      // Once the program was stopped, nobody waits for the answer.
      if (child === this.#child) this.#write({ id, ...answer });
    };
    try {
      if (!this.#serverRequestHandler) throw new Error(`No handler for codex server request: ${method}`);
      // JSON.stringify leaves out undefined, so without the null the answer would carry no
      // `result` at all.
      send({ result: (await this.#serverRequestHandler(request)) ?? null });
    } catch (error) {
      send({ error: { code: INTERNAL_ERROR, message: messageOf(error) } });
    }
  }

  /**
   * Rejects the child's requests even if it was stopped, since nothing else would before their
   * timeout. Only the held child goes on to be recorded and reported, and only once, though error,
   * exit and `#giveUp` can all arrive here.
   */
  #endChild(child: ProcessHandle, reason: Error): void {
    for (const [id, request] of this.#pending) {
      if (request.child !== child) continue;
      this.#pending.delete(id);
      clearTimeout(request.timeout);
      request.reject(reason);
    }
    if (child !== this.#child || this.#end) return;
    this.#end = reason;
    void this.#reportEnd(child, reason);
  }

  /**
   * An exit can be reported before stdout is read to its end. This waits for the rest, but not
   * longer than a second, because a surviving descendant can hold the pipe open. A `stop` in the
   * meantime cancels the report.
   */
  async #reportEnd(child: ProcessHandle, reason: Error): Promise<void> {
    await Promise.race([
      finished(child.stdout).catch(() => {}),
      wait(LAST_WORDS_MS, undefined, { ref: false }),
    ]);
    if (child === this.#child) this.#endHandler?.(reason);
  }
}

/**
 * Code 2 gives "codex app-server exited with code 2"; a null code with SIGKILL gives "codex
 * app-server exited signal SIGKILL".
 */
function describeExit(code: number | null, signal: NodeJS.Signals | null): string {
  const ofCode = code === null ? "" : ` with code ${code}`;
  return `codex app-server exited${ofCode}${signal ? ` signal ${signal}` : ""}`;
}

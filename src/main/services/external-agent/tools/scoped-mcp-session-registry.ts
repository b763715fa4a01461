import { randomUUID } from "node:crypto";
import type { ExecutionContext } from "../../../database/context/execution-context.ts";

/** A run, and in whose name it calls tools. */
export interface ToolRunRefs {
  readonly runId: string;
  readonly executionId: string;
  readonly threadId: string;
  readonly vaultId: string;
  readonly scopeLockHash: string;
  readonly executionContext: ExecutionContext;
}

/** For how long a run may call the vault's tools. */
export interface ScopedMcpSession extends ToolRunRefs {
  readonly token: string;
  /** Milliseconds since the epoch, as below. */
  readonly createdAt: number;
  readonly expiresAt: number;
  /** Stops what the run has called when the session ends. */
  readonly signal: AbortSignal;
}

interface OpenSession extends ScopedMcpSession {
  readonly timeToLiveMs: number;
  readonly controller: AbortController;
  expiresAt: number;
  callCount: number;
}

const TIME_TO_LIVE_MS = 60 * 60_000;

/** Knows which runs of programs outside may call tools. */
export class ScopedMcpSessionRegistry {
  readonly #sessions = new Map<string, OpenSession>();

  create(refs: ToolRunRefs, timeToLiveMs = TIME_TO_LIVE_MS): ScopedMcpSession {
    const createdAt = Date.now();
    const controller = new AbortController();
    const session: OpenSession = {
      ...refs,
      token: randomUUID(),
      createdAt,
      expiresAt: createdAt + timeToLiveMs,
      timeToLiveMs,
      controller,
      signal: controller.signal,
      callCount: 0,
    };
    this.#sessions.set(session.token, session);
    return session;
  }

  get(token: string): ScopedMcpSession | undefined {
    return this.#find(token);
  }

  validate(
    token: string,
    { runId, threadId }: Pick<ToolRunRefs, "runId" | "threadId">,
  ): ScopedMcpSession | undefined {
    const session = this.#find(token);
    return session?.runId === runId && session.threadId === threadId ? session : undefined;
  }

  /**
   * Each call gives a session its whole time again, and none ends it before the call has ended: the user may take a day
   * to allow something. Answers what to call at the end.
   */
  beginCall(token: string): () => void {
    const session = this.#find(token);
    if (!session) return () => {};
    session.callCount += 1;
    session.expiresAt = Number.POSITIVE_INFINITY;
    return () => {
      session.callCount -= 1;
      if (session.callCount === 0 && !session.signal.aborted) {
        session.expiresAt = Date.now() + session.timeToLiveMs;
      }
    };
  }

  expire(token: string, _reason = "expired"): void {
    const session = this.#sessions.get(token);
    if (!session) return;
    session.expiresAt = Date.now();
    this.#sessions.delete(token);
    session.controller.abort();
  }

  expireRun(runId: string, reason = "run-terminal"): void {
    const ofRun = [...this.#sessions.values()].filter((session) => session.runId === runId);
    for (const { token } of ofRun) this.expire(token, reason);
  }

  #find(token: string): OpenSession | undefined {
    const session = this.#sessions.get(token);
    if (!session || session.expiresAt > Date.now()) return session;
    this.expire(token);
    return undefined;
  }
}

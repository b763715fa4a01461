import type { ProviderKind } from "../../../../../shared/external-agent/provider-instance.ts";
import type { ExternalVendorRefs } from "../../agent/engine/turns/external-runtime-turn.ts";
import type { TerminalReason } from "./terminal-reason.ts";

export type TerminalStatus = "completed" | "failed" | "cancelled";

/** One turn that a program outside answers. */
export interface ExternalRunSession extends ExternalVendorRefs {
  readonly runId: string;
  readonly executionId: string;
  readonly threadId: string;
  readonly vaultId: string;
  readonly externalRuntimeInstanceId: string;
  readonly providerKind: ProviderKind;
  /** Milliseconds since the epoch. */
  readonly startedAt: number;
  /** Absent while the run goes on. */
  readonly terminalStatus?: TerminalStatus;
  readonly terminalReason?: TerminalReason;
}

/** Knows every run since the application was started, so that late requests about one still find it. */
export class ExternalRuntimeSessionStore {
  readonly #sessions = new Map<string, ExternalRunSession>();

  create(session: ExternalRunSession): ExternalRunSession {
    this.#sessions.set(session.runId, session);
    return session;
  }

  get(runId: string): ExternalRunSession | undefined {
    return this.#sessions.get(runId);
  }

  setVendorRefs(runId: string, refs: ExternalVendorRefs): void {
    const session = this.#sessions.get(runId);
    if (session) this.#sessions.set(runId, { ...session, ...refs });
  }

  /** A run ends once: false when it has ended before, or isn't known. */
  markTerminal(runId: string, terminalStatus: TerminalStatus, terminalReason: TerminalReason): boolean {
    const session = this.#sessions.get(runId);
    if (!session || session.terminalStatus) return false;
    this.#sessions.set(runId, { ...session, terminalStatus, terminalReason });
    return true;
  }

  active(): ExternalRunSession[] {
    return [...this.#sessions.values()].filter(({ terminalStatus }) => !terminalStatus);
  }
}

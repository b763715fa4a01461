import type { ConnectionStatus } from "../../../../shared/terminal/terminal-state.ts";

/** How it stands between this application and Telegram. */
export class TerminalConnection {
  #status: ConnectionStatus = "disconnected";
  #problem: string | undefined;
  /** Telegram can't be reached just now. */
  isOffline = false;

  get status(): ConnectionStatus {
    return this.#status;
  }

  /** Why a bot has ended by itself. */
  get problem(): string | undefined {
    return this.#problem;
  }

  set(status: ConnectionStatus, problem?: string): void {
    this.#status = status;
    this.#problem = problem;
    this.isOffline = false;
  }
}

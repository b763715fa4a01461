import type { McpBridgeClient } from "../../../../shared/mcp-bridge/bridge-status.ts";

const LONGEST_NAME = 60;
const NOT_OF_NAMES = /[\p{C}\p{Zl}\p{Zp}"“”„‟«»]/gu;

/** Who is connected, as the user is told. */
export class ConnectedPrograms {
  readonly #programs = new Map<string, McpBridgeClient>();

  add(connectionId: string): void {
    this.#programs.set(connectionId, { connectionId, connectedAt: Date.now(), isRefused: false });
  }

  remove(connectionId: string): void {
    this.#programs.delete(connectionId);
  }

  /** What it calls itself is nothing that anybody vouches for, and questions to the user quote it. */
  admit(connectionId: string, name = ""): void {
    const visible = name.replace(NOT_OF_NAMES, "").trim().slice(0, LONGEST_NAME);
    this.#change(connectionId, { isRefused: false, ...(visible && { name: visible }) });
  }

  refuse(connectionId: string): void {
    this.#change(connectionId, { isRefused: true });
  }

  findName(connectionId: string): string | undefined {
    return this.#programs.get(connectionId)?.name;
  }

  list(): McpBridgeClient[] {
    return [...this.#programs.values()];
  }

  #change(connectionId: string, change: Partial<McpBridgeClient>): void {
    const program = this.#programs.get(connectionId);
    if (program) this.#programs.set(connectionId, { ...program, ...change });
  }
}

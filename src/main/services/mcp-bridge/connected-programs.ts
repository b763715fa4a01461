import type { McpBridgeClient } from "../../../../shared/mcp-bridge/bridge-status.ts";

const LONGEST_NAME = 60;

/** Who is connected, as the user is told. */
export class ConnectedPrograms {
  readonly #programs = new Map<string, McpBridgeClient>();

  add(connectionId: string): void {
    this.#programs.set(connectionId, { connectionId, connectedAt: Date.now() });
  }

  remove(connectionId: string): void {
    this.#programs.delete(connectionId);
  }

  /** What it calls itself: nobody vouches for that. */
  name(connectionId: string, name: string): void {
    const program = this.#programs.get(connectionId);
    const visible = name.replace(/\p{C}/gu, "").trim().slice(0, LONGEST_NAME);
    if (program && visible) this.#programs.set(connectionId, { ...program, name: visible });
  }

  findName(connectionId: string): string | undefined {
    return this.#programs.get(connectionId)?.name;
  }

  list(): McpBridgeClient[] {
    return [...this.#programs.values()];
  }
}

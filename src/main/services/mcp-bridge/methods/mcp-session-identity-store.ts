import { createHash } from "node:crypto";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";

export interface McpClientInfo {
  readonly name: string;
  readonly version: string;
}

interface McpSession {
  readonly identity: string;
  readonly clientName: string;
}

/** All connections that haven't introduced themselves count as one: opening more of them gains nothing. */
export const PRE_INITIALIZE_BUCKET_KEY = "pre-initialize";

/** Knows which AI client is behind a connection, as it has said first. */
export class McpSessionIdentityStore {
  readonly #logger = OTelLoggerFactory.getLogger("kestrune.services.mcp.session-identity");
  readonly #sessions = new Map<string, McpSession>();

  get size(): number {
    return this.#sessions.size;
  }

  bind(connectionId: string, clientInfo: McpClientInfo): string {
    const identity = identify(clientInfo);
    const existing = this.#sessions.get(connectionId);
    if (!existing) {
      this.#sessions.set(connectionId, { identity, clientName: clientInfo.name });
      return identity;
    }
    if (existing.identity !== identity) {
      this.#logger.warn("MCP session rebind attempt ignored", {
        connectionIdPrefix: connectionId.slice(0, 8),
        existingIdPrefix: existing.identity.slice(0, 16),
        attemptedIdPrefix: identity.slice(0, 16),
      });
    }
    return existing.identity;
  }

  /** Whose calls are counted together. */
  resolve(connectionId: string): string {
    return this.#sessions.get(connectionId)?.identity ?? PRE_INITIALIZE_BUCKET_KEY;
  }

  findClientName(connectionId: string): string | undefined {
    return this.#sessions.get(connectionId)?.clientName;
  }

  release(connectionId: string): void {
    this.#sessions.delete(connectionId);
  }
}

function identify({ name, version }: McpClientInfo): string {
  return createHash("sha256")
    .update(JSON.stringify([name, version]))
    .digest("hex");
}

/** What "mcp:bridge:status" answers. Times are milliseconds since the epoch. */
export interface McpBridgeStatus {
  readonly isRunning: boolean;
  readonly socketPath: string;
  readonly startedAt: number | null;
  readonly clients: readonly McpBridgeClient[];
}

export interface McpBridgeClient {
  readonly connectionId: string;
  /** As it calls itself, once it has said so. */
  readonly name?: string | undefined;
  readonly connectedAt: number;
  /** It has the token of an earlier start, or none. */
  readonly isRefused: boolean;
}

/** What an AI program has to know to reach the vault, in the form in which Claude Desktop and others take it. */
export interface McpClientConfig {
  readonly mcpServers: {
    readonly kestrune: {
      readonly command: string;
      readonly args: readonly string[];
      readonly env: Readonly<Record<"KESTRUNE_SOCKET_PATH" | "KESTRUNE_TOKEN_PATH", string>>;
    };
  };
}

import {
  type BridgeResource,
  type BridgeResourceList,
  toMcpContents,
  toMcpResources,
} from "../../shared/mcp-bridge/bridge-resources.ts";
import { BridgeClient } from "./bridge-client.ts";
import type { BridgeProgramConfig } from "./bridge-program-config.ts";
import { logFailure, logInfo } from "./log.ts";
import { type McpMethodHandler, StdioTransport } from "./stdio-transport.ts";

const SERVER_IDENTITY = {
  protocolVersion: "2024-11-05",
  serverInfo: { name: "kestrune", version: "0.2.0" },
  capabilities: {
    tools: { listChanged: false },
    resources: { subscribe: false, listChanged: false },
    prompts: { listChanged: false },
  },
};

/** Passes on what an AI client asks. What it may do is decided in the application. */
export class McpBridgeServer {
  readonly #client: BridgeClient;
  readonly #transport: StdioTransport;

  constructor(config: BridgeProgramConfig, onEnd: () => void) {
    this.#client = new BridgeClient(config);
    this.#transport = new StdioTransport(onEnd);
    const handlers: Readonly<Record<string, McpMethodHandler>> = {
      initialize: async (params) => this.#initialize(params),
      initialized: async () => {
        logInfo("Client initialized");
        return {};
      },
      ping: () => this.#client.request("bridge.ping", {}),
      "tools/list": () => this.#client.request("tools/list", {}),
      "tools/call": (params) => this.#client.request("tools/call", params),
      "resources/list": async (params = {}) =>
        toMcpResources((await this.#client.request("bridge.resource.list", params)) as BridgeResourceList),
      "resources/read": async (params) => {
        const { uri } = Object(params);
        return toMcpContents((await this.#client.request("bridge.resource.read", { uri })) as BridgeResource);
      },
      "resources/templates/list": (params = {}) => this.#client.request("resources/templates/list", params),
      "prompts/list": async () => ({ prompts: [] }),
    };
    for (const [method, handler] of Object.entries(handlers)) {
      this.#transport.registerHandler(method, handler);
    }
  }

  /** Fails where the application can't be reached. */
  async start(): Promise<void> {
    try {
      await this.#client.connect();
    } catch (error) {
      logFailure("Failed to connect to Kestrune app", error);
      logFailure("Is the Kestrune app running?");
      throw error;
    }
    this.#transport.start();
    logInfo("MCP server started");
  }

  stop(): void {
    this.#client.disconnect();
    logInfo("MCP server stopped");
  }

  #initialize(params: unknown): object {
    logInfo("Initialize", params);
    const { name } = Object(Object(params).clientInfo);
    if (typeof name === "string") this.#client.clientName = name;
    return SERVER_IDENTITY;
  }
}

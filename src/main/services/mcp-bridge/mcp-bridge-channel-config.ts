import { z } from "zod";
import { McpBridgeEventType, McpBridgeIpcChannel } from "../../../../shared/channels/mcp-bridge.ts";
import type { McpBridgeStatus, McpClientConfig } from "../../../../shared/mcp-bridge/bridge-status.ts";
import { buildChannelConfig } from "../../interfaces/SubSystem/channel-config/build-channel-config.ts";
import type { ChannelPriority } from "../../interfaces/SubSystem/channel-config/subsystem-channel-config.ts";
import { ElicitationAnswerSchema } from "./mcp-elicitations.ts";

type EventRow = readonly [
  event: string,
  priority: ChannelPriority,
  description: string,
  fields: Readonly<Record<string, z.ZodType>>,
];

const Text = z.string();
const Connection = { connectionId: Text };
const Request = { traceId: Text, method: Text };

const WINDOW_EVENTS: readonly EventRow[] = [
  [McpBridgeEventType.SERVER_STARTED, "medium", "MCP server started", { socketPath: Text }],
  [McpBridgeEventType.SERVER_STOPPED, "medium", "MCP server stopped", { reason: Text.optional() }],
  [McpBridgeEventType.CONNECTION_OPENED, "low", "Bridge connection opened", Connection],
  [
    McpBridgeEventType.CONNECTION_CLOSED,
    "low",
    "Bridge connection closed",
    { ...Connection, reason: Text.optional() },
  ],
  [
    McpBridgeEventType.VAULT_READ,
    "medium",
    "An AI program gets something from a vault",
    { program: Text.optional() },
  ],
  [McpBridgeEventType.AUTH_FAILED, "high", "Authentication failed", { ...Connection, reason: Text }],
  [
    McpBridgeEventType.ERROR,
    "high",
    "Error occurred",
    { traceId: Text.optional(), code: Text, message: Text, details: z.unknown() },
  ],
  [
    McpBridgeEventType.ELICITATION_RESOLVED,
    "high",
    "An outside server's question was answered",
    { elicitationId: Text, executionId: Text, action: Text },
  ],
  [
    McpBridgeEventType.ELICITATION_CANCELLED,
    "high",
    "An outside server's question was taken back",
    { elicitationId: Text, executionId: Text, reason: Text },
  ],
];

const INNER_EVENTS: readonly EventRow[] = [
  [
    McpBridgeEventType.REQUEST_RECEIVED,
    "low",
    "Request received from bridge (internal observability)",
    { ...Request, ...Connection },
  ],
  [
    McpBridgeEventType.RESPONSE_SENT,
    "low",
    "Response sent to bridge (internal observability)",
    { ...Request, success: z.boolean(), durationMs: z.int() },
  ],
  [McpBridgeEventType.TIMEOUT, "medium", "Operation timed out", { ...Request, timeoutMs: z.int() }],
];

const NothingSchema = z.object({}).optional();

export const StartAcknowledgmentSchema = z.object({ accepted: z.boolean(), taskId: Text, message: Text });
export const StoppedSchema = z.object({ success: z.boolean(), message: Text });

export const mcpBridgeChannelConfig = buildChannelConfig((channels) => {
  const declare = (rows: readonly EventRow[], isForWindow: boolean) => {
    for (const [event, priority, description, fields] of rows) {
      const schema = z.object({ ...fields, timestamp: z.int() });
      channels.withEventChannel(event, {
        priority,
        description,
        schema,
        ...(isForWindow && { rendererChannel: event }),
      });
    }
  };
  declare(WINDOW_EVENTS, true);
  declare(INNER_EVENTS, false);
  return channels
    .withDirectResponseChannel(McpBridgeIpcChannel.STATUS, {
      description: "Get MCP bridge server status",
      requestSchema: NothingSchema,
      responseSchema: z.custom<McpBridgeStatus>(),
    })
    .withDirectResponseChannel(McpBridgeIpcChannel.CONFIG, {
      description: "Get Claude Desktop configuration JSON",
      requestSchema: NothingSchema,
      responseSchema: z.custom<McpClientConfig>(),
    })
    .withDirectResponseChannel(McpBridgeIpcChannel.STOP, {
      description: "Stop the MCP socket server",
      requestSchema: NothingSchema,
      responseSchema: StoppedSchema,
    })
    .withDirectResponseChannel(McpBridgeIpcChannel.RESPOND_TO_ELICITATION, {
      description: "Respond to a pending MCP elicitation prompt",
      requestSchema: ElicitationAnswerSchema,
      responseSchema: z.object({ success: z.boolean(), error: Text.optional() }),
    })
    .withAsyncResponseChannel(McpBridgeIpcChannel.START, {
      description: "Start the MCP socket server",
      requestSchema: NothingSchema,
      acknowledgmentSchema: StartAcknowledgmentSchema,
      asyncEvents: [McpBridgeEventType.SERVER_STARTED, McpBridgeEventType.ERROR],
    });
});

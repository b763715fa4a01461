import { z } from "zod";
import type { ActionDefinition } from "../action-registry/action-definition.ts";
import { defineAction } from "../action-registry/define-action.ts";
import { StartAcknowledgmentSchema, StoppedSchema } from "./mcp-bridge-channel-config.ts";

interface ServerHandlers {
  handleStartServer(): Promise<z.infer<typeof StartAcknowledgmentSchema>>;
  handleStopServer(): Promise<z.infer<typeof StoppedSchema>>;
}

const SERVER_ACTION = {
  domain: "mcp",
  inputSchema: z.object({}),
  vaultScoped: false,
  longRunning: true,
  hitl: { agent: "required" },
  tags: ["integration"],
} as const;

export function createMcpActions({
  handleStartServer,
  handleStopServer,
}: ServerHandlers): ActionDefinition[] {
  return [
    defineAction({
      ...SERVER_ACTION,
      id: "mcp.startServer",
      name: "Start MCP Server",
      description: "Start the MCP socket server for Claude Desktop integration",
      forPeople: {
        name: "Let AI programs in",
        purpose: "Let programs such as Claude Desktop use your vaults",
      },
      outputSchema: StartAcknowledgmentSchema,
      buildApprovalPayload: () => ({
        action: "Let AI programs in",
        impact: "AI programs on this computer can use your vaults.",
      }),
      execute: handleStartServer,
    }),
    defineAction({
      ...SERVER_ACTION,
      id: "mcp.stopServer",
      name: "Stop MCP Server",
      description: "Stop the MCP socket server",
      forPeople: {
        name: "Shut AI programs out",
        purpose: "Keep programs such as Claude Desktop from using your vaults",
      },
      outputSchema: StoppedSchema,
      buildApprovalPayload: () => ({
        action: "Shut AI programs out",
        impact: "AI programs on this computer can’t use your vaults until Kestrune starts again.",
      }),
      execute: handleStopServer,
    }),
  ];
}

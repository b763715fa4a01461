import { z } from "zod";
import { TerminalEvent, TerminalIpcChannel } from "../../../../shared/channels/terminal.ts";
import {
  StartBotRequestSchema,
  StartBotResultSchema,
  StartGatekeeperRequestSchema,
  ValidateTokenRequestSchema,
} from "../../../../shared/terminal/terminal-requests.ts";
import type {
  GatekeeperStart,
  LinkCode,
  LinkStatus,
  TerminalStatus,
  TokenCheck,
} from "../../../../shared/terminal/terminal-state.ts";
import { buildChannelConfig } from "../../interfaces/SubSystem/channel-config/build-channel-config.ts";

const { CONNECTED, DISCONNECTED, ERROR, MESSAGE_RECEIVED, LINK_COMPLETED, SETUP_CLEANUP } = TerminalEvent;

const toWindow = (event: string, priority: "high" | "medium", description: string) =>
  [event, { rendererChannel: event, priority, description }] as const;

export const terminalChannelConfig = buildChannelConfig((channels) =>
  channels
    .withDirectResponseChannel(TerminalIpcChannel.GET_STATUS, {
      description: "Tell how the bot is",
      responseSchema: z.custom<TerminalStatus>(),
    })
    .withAsyncResponseChannel(TerminalIpcChannel.START_BOT, {
      requestSchema: StartBotRequestSchema,
      acknowledgmentSchema: StartBotResultSchema,
      asyncEvents: [CONNECTED, DISCONNECTED, ERROR],
      description: "Start the bot; events tell what becomes of it",
    })
    .withDirectResponseChannel(TerminalIpcChannel.STOP_BOT, {
      description: "Stop the bot",
      responseSchema: z.object({ stopped: z.boolean() }),
    })
    .withDirectResponseChannel(TerminalIpcChannel.GET_CONFIG, {
      description: "Tell how the bot works, without its token",
    })
    .withDirectResponseChannel(TerminalIpcChannel.VALIDATE_TOKEN, {
      requestSchema: ValidateTokenRequestSchema,
      responseSchema: z.custom<TokenCheck>(),
      description: "Ask Telegram whose token this is",
    })
    .withDirectResponseChannel(TerminalIpcChannel.START_GATEKEEPER, {
      requestSchema: StartGatekeeperRequestSchema,
      responseSchema: z.custom<GatekeeperStart>(),
      description: "Store a token and wait for the owner",
    })
    .withDirectResponseChannel(TerminalIpcChannel.GENERATE_LINK_CODE, {
      description: "Make the code that the owner sends to the bot",
      responseSchema: z.custom<LinkCode>(),
    })
    .withDirectResponseChannel(TerminalIpcChannel.GET_LINK_STATUS, {
      description: "Tell whether the owner has sent the code",
      responseSchema: z.custom<LinkStatus>(),
    })
    .withDirectResponseChannel(TerminalIpcChannel.CANCEL_SETUP, {
      description: "Delete the bot's token, its owner and all else that is kept of it",
      responseSchema: z.object({ cancelled: z.boolean() }),
    })
    .withDirectResponseChannel(TerminalIpcChannel.GET_COMMANDS, {
      description: "List what the bot understands",
    })
    .withDirectResponseChannel(TerminalIpcChannel.OPEN_LOG, {
      description: "Show the bot's log in the file manager",
      responseSchema: z.object({ opened: z.boolean() }),
    })
    .withEventChannel(...toWindow(CONNECTED, "high", "The bot runs"))
    .withEventChannel(...toWindow(DISCONNECTED, "high", "The bot was stopped"))
    .withEventChannel(...toWindow(ERROR, "high", "The bot could not start, or has ended by itself"))
    .withEventChannel(...toWindow(MESSAGE_RECEIVED, "medium", "Somebody has written to the bot"))
    .withEventChannel(...toWindow(LINK_COMPLETED, "high", "The bot has found its owner"))
    .withEventChannel(...toWindow(SETUP_CLEANUP, "medium", "The bot was taken away")),
);

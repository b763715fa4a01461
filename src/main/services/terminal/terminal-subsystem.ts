import type { ApiClientOptions } from "grammy";
import { TerminalEvent, TerminalIpcChannel } from "../../../../shared/channels/terminal.ts";
import {
  type StartBotRequest,
  StartBotRequestSchema,
  type StartBotResult,
  StartBotResultSchema,
  type StartGatekeeperRequest,
} from "../../../../shared/terminal/terminal-requests.ts";
import type { GatekeeperStart, TerminalStatus } from "../../../../shared/terminal/terminal-state.ts";
import type { ShellWindow } from "../../../shell/api/window.ts";
import type { CentralEventBus } from "../../core/event-bus/central-event-bus.ts";
import { withinTime } from "../../core/workers/within-time.ts";
import type { IpcRequestContext } from "../../interfaces/SubSystem/base/ipc-handler.ts";
import { SubSystemBaseClass } from "../../interfaces/SubSystem/base/subsystem-base-class.ts";
import { messageOf } from "../../libs/message-of.ts";
import { defineAction } from "../action-registry/define-action.ts";
import { TERMINAL_CONFIG_DEFAULTS } from "./bot/terminal-config.ts";
import { BotRunner } from "./bot-runner.ts";
import { TERMINAL_COMMANDS } from "./commands/terminal-commands.ts";
import type { TerminalAgents } from "./engine/terminal-agents.ts";
import { TerminalSetup } from "./setup/terminal-setup.ts";
import { terminalChannelConfig } from "./terminal-channel-config.ts";
import { TerminalConnection } from "./terminal-connection.ts";
import type { TerminalExternalDeps } from "./terminal-external-deps.ts";
import type { TerminalLog } from "./terminal-log.ts";
import { WindowNotifications } from "./window-notifications.ts";

export interface TerminalSubsystemParts {
  /** Without these no bot can run. */
  readonly externalDeps?: TerminalExternalDeps;
  readonly findAgents: () => TerminalAgents | undefined;
  readonly findWindow: () => ShellWindow | undefined;
  readonly log: Pick<TerminalLog, "reveal" | "close">;
  /** For a server that stands in for Telegram. */
  readonly client?: ApiClientOptions | undefined;
}

const USER_ACTION_REQUIRED = "Secure storage access requires a user-initiated action";
const NO_DEPENDENCIES = "Dependencies not configured";
/** Whoever quits doesn't wait for answers that are still being written. */
const FAREWELL_MS = 3_000;

/** The Telegram bot through which the owner talks with the assistant: its setup, its start and end, and its state. */
export class KestruneTerminalSubsystem extends SubSystemBaseClass<typeof terminalChannelConfig> {
  readonly #parts: TerminalSubsystemParts;
  readonly #connection = new TerminalConnection();
  readonly #runner: BotRunner;
  readonly #setup: TerminalSetup;
  readonly #notifications: WindowNotifications;
  #lastChange: Promise<unknown> = Promise.resolve();

  constructor(eventBus: CentralEventBus, parts: TerminalSubsystemParts) {
    super(eventBus, { subsystemName: "terminal", channelConfig: terminalChannelConfig });
    this.#parts = parts;
    const { externalDeps, findAgents, findWindow, client } = parts;
    const publish = (event: string, data: unknown) => this.publish(event, data);
    const shared = { externalDeps, client, publish, connection: this.#connection };
    this.#runner = new BotRunner({ ...shared, eventBus, findAgents });
    this.#setup = new TerminalSetup({
      ...shared,
      runner: this.#runner,
      inTurn: (work) => this.#inTurn(work),
    });
    this.#notifications = new WindowNotifications(findWindow, externalDeps?.logger ?? this.logger);
  }

  override async initialize(): Promise<void> {
    await super.initialize();
    this.#answerRequests();
    this.#offerStart();
    if (this.#parts.externalDeps) this.#autoStart(this.#parts.externalDeps);
  }

  override async shutdown(): Promise<void> {
    const end = this.#inTurn(async () => {
      await this.#setup.stop();
      await this.#runner.stopBot();
    });
    await withinTime(FAREWELL_MS, "The bot was still busy", end).catch((error) =>
      this.logger.warn("The bot was ended while it was busy", { error: messageOf(error) }),
    );
    this.#runner.terminal?.dispose();
    await super.shutdown();
    await this.#parts.log.close();
  }

  setRendererReady(): void {
    this.#notifications.setRendererReady();
  }

  queueOrSendNotification(key: string, value: unknown): void {
    this.#notifications.queueOrSend(key, value);
  }

  startBot(token?: string): Promise<void> {
    return this.#inTurn(() => this.#runner.startBot(token));
  }

  stopBot(): Promise<void> {
    return this.#inTurn(() => this.#runner.stopBot());
  }

  /** False when something of the bot could not be deleted. */
  cleanupSetup(reason: string): Promise<boolean> {
    return this.#inTurn(() => this.#setup.cleanup(reason));
  }

  /** Doesn't wait for the bot: events tell what becomes of it. */
  handleStartBot(request: StartBotRequest, context?: Pick<IpcRequestContext, "taskId">): StartBotResult {
    const taskId = context?.taskId ?? `start-${Date.now()}`;
    const refuse = (message: string) => ({ accepted: false, taskId, message });
    if (this.#connection.status === "connected") return refuse("Bot is already running");
    if (!this.#parts.externalDeps) return refuse(NO_DEPENDENCIES);
    if (request.userInitiated !== true) return refuse(USER_ACTION_REQUIRED);
    // Telegram lets only one of two bots with the same token go on.
    if (this.#setup.isWaitingForOwner) return refuse("The bot is waiting for its owner");
    const { logger } = this.#parts.externalDeps;
    void this.startBot(request.token).catch((error) =>
      logger.error("Failed to start bot", { error: messageOf(error) }),
    );
    return { accepted: true, taskId, message: "Bot start initiated" };
  }

  async handleStartGatekeeper({ token, userInitiated }: StartGatekeeperRequest): Promise<GatekeeperStart> {
    const { externalDeps } = this.#parts;
    if (!token) return { started: false, error: "Token is required" };
    if (userInitiated !== true) return { started: false, error: USER_ACTION_REQUIRED };
    if (!externalDeps) return { started: false, error: NO_DEPENDENCIES };
    try {
      await this.#inTurn(() => this.#setup.startGatekeeper(token, externalDeps));
      return { started: true };
    } catch (thrown) {
      const error = messageOf(thrown) || "Failed to start gatekeeper";
      externalDeps.logger.error("Gatekeeper start failed", { error });
      return { started: false, error };
    }
  }

  handleGetStatus(): TerminalStatus {
    const { externalDeps } = this.#parts;
    const { status, problem, isOffline } = this.#connection;
    const bot = this.#runner.terminal?.getBotState();
    return {
      status,
      problem,
      isOffline,
      setupState: externalDeps?.getSetupState() ?? "unconfigured",
      botUsername: externalDeps?.getBotIdentity()?.username,
      uptime: bot?.startedAt ? Date.now() - bot.startedAt : undefined,
      messageCount: bot?.totalMessageCount ?? 0,
      currentModel: null,
      debugMode: false,
      activeSessions: bot?.sessions.size ?? 0,
    };
  }

  handleGetConfig() {
    const config = this.#runner.currentConfig;
    const { pollingTimeout, debounceWindowMs, agentTimeoutMs, searchResultLimit } =
      config ?? TERMINAL_CONFIG_DEFAULTS;
    return {
      authorizedUserId: config?.authorizedUserId ?? null,
      hasToken: Boolean(config?.botToken),
      pollingTimeout,
      debounceWindowMs,
      agentTimeoutMs,
      searchResultLimit,
    };
  }

  handleGetCommands() {
    return { commands: this.#runner.terminal?.getRegisteredCommands() ?? Object.values(TERMINAL_COMMANDS) };
  }

  #answerRequests(): void {
    const channels = TerminalIpcChannel;
    this.onIpcEvent(channels.GET_STATUS, () => this.handleGetStatus());
    this.onIpcEvent(channels.START_BOT, (request, context) => this.handleStartBot(request, context));
    this.onIpcEvent(channels.STOP_BOT, async () => {
      await this.stopBot();
      return { stopped: true };
    });
    this.onIpcEvent(channels.GET_CONFIG, () => this.handleGetConfig());
    this.onIpcEvent(channels.VALIDATE_TOKEN, ({ token }) => this.#setup.validateToken(token));
    this.onIpcEvent(channels.START_GATEKEEPER, (request) => this.handleStartGatekeeper(request));
    this.onIpcEvent(channels.GENERATE_LINK_CODE, () => {
      const code = this.#setup.generateLinkCode();
      if (!code) throw new Error("No bot is waiting for a code");
      return code;
    });
    this.onIpcEvent(channels.GET_LINK_STATUS, () => this.#setup.getLinkStatus());
    this.onIpcEvent(channels.CANCEL_SETUP, async () => {
      if (await this.cleanupSetup("Cancelled by the user")) return { cancelled: true };
      throw new Error("The bot was stopped, but not all that is kept of it could be deleted");
    });
    this.onIpcEvent(channels.GET_COMMANDS, () => this.handleGetCommands());
    this.onIpcEvent(channels.OPEN_LOG, async () => {
      await this.#parts.log.reveal();
      return { opened: true };
    });
  }

  #offerStart(): void {
    this.offerActions([
      defineAction({
        id: "terminal.startBot",
        name: "Start Telegram Bot",
        description: "Start the Kestrune Telegram bot and begin accepting messages",
        forPeople: { deed: "Telegram bot started" },
        domain: "terminal",
        inputSchema: StartBotRequestSchema,
        outputSchema: StartBotResultSchema,
        sideEffectClass: "write",
        hitl: { agent: "required" },
        vaultScoped: false,
        longRunning: true,
        tags: ["terminal", "external"],
        execute: async (request) => this.handleStartBot(request),
      }),
    ]);
  }

  /** Never starts a bot: only the user's own doing may open the storage of its token. */
  #autoStart({ logger, getSetupState }: TerminalExternalDeps): void {
    try {
      if (getSetupState() === "unconfigured") {
        logger.info("Terminal unconfigured, skipping auto-start");
        return;
      }
      this.#connection.set("disconnected");
      logger.info("Terminal configured; waiting for user-initiated secure-storage access before start");
    } catch (error) {
      const message = messageOf(error) || "Auto-start failed";
      logger.error("Auto-start failed", { error: message });
      this.publish(TerminalEvent.ERROR, { message, timestamp: Date.now() });
    }
  }

  /** One start or end of a bot after the other. */
  #inTurn<Result>(work: () => Promise<Result>): Promise<Result> {
    const result = this.#lastChange.then(work);
    this.#lastChange = result.catch(() => {});
    return result;
  }
}

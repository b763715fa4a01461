import type { ApiClientOptions } from "grammy";
import { TerminalEvent } from "../../../../shared/channels/terminal.ts";
import type { CentralEventBus } from "../../core/event-bus/central-event-bus.ts";
import { messageOf } from "../../libs/message-of.ts";
import { TerminalHITLBridge } from "./approvals/terminal-hitl-bridge.ts";
import { TERMINAL_CONFIG_DEFAULTS, type TerminalConfig } from "./bot/terminal-config.ts";
import type { TerminalInstance } from "./bot/terminal-instance.ts";
import type { TerminalDeps, TerminalSearch } from "./bot/terminal-services.ts";
import type { TerminalAgents } from "./engine/terminal-agents.ts";
import type { TerminalConnection } from "./terminal-connection.ts";
import type { TerminalExternalDeps } from "./terminal-external-deps.ts";

export interface BotRunnerParts {
  readonly externalDeps: TerminalExternalDeps | undefined;
  readonly connection: TerminalConnection;
  readonly eventBus: Pick<CentralEventBus, "subscribe">;
  readonly findAgents: () => TerminalAgents | undefined;
  readonly publish: (event: string, data: unknown) => void;
  readonly client: ApiClientOptions | undefined;
}

/** For a bot that has nothing to search in: the user learns that the search failed. */
const NO_SEARCH: TerminalSearch = {
  search: async () => {
    throw new Error("There is nothing to search in");
  },
  getBlock: async () => null,
};

/** Runs the bot that serves its owner. Whoever calls it waits for one call to end before the next. */
export class BotRunner {
  readonly #parts: BotRunnerParts;
  #terminal: TerminalInstance | null = null;
  #currentConfig: TerminalConfig | null = null;
  #hitlBridge: TerminalHITLBridge | null = null;

  constructor(parts: BotRunnerParts) {
    this.#parts = parts;
  }

  get terminal(): TerminalInstance | null {
    return this.#terminal;
  }

  /** Of the last start; it outlives the bot's end, unless that was a failure. */
  get currentConfig(): TerminalConfig | null {
    return this.#currentConfig;
  }

  async startBot(givenToken?: string): Promise<void> {
    const { externalDeps, connection, publish } = this.#parts;
    if (!externalDeps) throw new Error("Dependencies not configured");
    if (this.#terminal) await this.stopBot();
    connection.set("connecting");
    const botToken = givenToken ?? (await externalDeps.getToken());
    if (!botToken) {
      connection.set("disconnected", "The bot’s token isn’t stored any more.");
      throw new Error("No bot token configured");
    }
    const authorizedUserId = externalDeps.getOwnerUserId();
    this.#currentConfig = { ...TERMINAL_CONFIG_DEFAULTS, botToken, authorizedUserId };
    try {
      this.#terminal = await this.#createTerminal(this.#currentConfig, externalDeps);
      this.#startHitlBridge(this.#terminal, externalDeps);
      await this.#terminal.start();
    } catch (error) {
      this.#clearFailed(error);
      throw error;
    }
    // Telegram may have refused it meanwhile, and that was told.
    if (!this.#terminal) throw new Error(connection.problem);
    connection.set("connected");
    const botUsername = externalDeps.getBotIdentity()?.username ?? "unknown";
    publish(TerminalEvent.CONNECTED, { botUsername, timestamp: Date.now() });
    externalDeps.logger.info("Bot started successfully", { botUsername });
  }

  /** Lets the bot finish what it has begun. */
  async stopBot(): Promise<void> {
    const { connection, externalDeps, publish } = this.#parts;
    const terminal = this.#terminal;
    if (!terminal) return connection.set("disconnected");
    this.#stopHitlBridge();
    try {
      await terminal.stop();
    } catch (error) {
      externalDeps?.logger.error("Error during bot stop", { error: messageOf(error) });
    }
    terminal.dispose();
    // It may have failed meanwhile, and have said so.
    if (this.#terminal !== terminal) return;
    this.#terminal = null;
    connection.set("disconnected");
    publish(TerminalEvent.DISCONNECTED, { reason: "Manual stop", timestamp: Date.now() });
  }

  async #createTerminal(
    config: TerminalConfig,
    externalDeps: TerminalExternalDeps,
  ): Promise<TerminalInstance> {
    const { connection, publish, client } = this.#parts;
    const { agentEngine, models, threads, logger } = externalDeps;
    // Loaded with the first bot: most people have none.
    const { createTerminal } = await import("./bot/create-terminal.ts");
    const deps: TerminalDeps = {
      agentEngine,
      models,
      threads,
      logger,
      get search() {
        return externalDeps.search ?? NO_SEARCH;
      },
      onMessage: (chatId, kind) =>
        publish(TerminalEvent.MESSAGE_RECEIVED, { chatId, kind, timestamp: Date.now() }),
      onReachable: (isReachable) => {
        if (this.#terminal === terminal) connection.isOffline = !isReachable;
      },
      onFailure: (error) => {
        if (this.#terminal === terminal) this.#clearFailed(error);
      },
    };
    const terminal = createTerminal(config, deps, client);
    return terminal;
  }

  #clearFailed(error: unknown): void {
    const { connection, publish } = this.#parts;
    const message = messageOf(error) || "Failed to start bot";
    this.#stopHitlBridge();
    this.#terminal?.dispose();
    this.#terminal = null;
    this.#currentConfig = null;
    connection.set("disconnected", message);
    publish(TerminalEvent.ERROR, { message, timestamp: Date.now() });
  }

  #startHitlBridge(terminal: TerminalInstance, { agentEngine, logger }: TerminalExternalDeps): void {
    const { eventBus, findAgents } = this.#parts;
    if (!findAgents()) {
      logger.warn("AgentService unavailable; connection HITL bridge not wired");
      return;
    }
    const dispatch = terminal.botInstance.createDispatcher();
    const bridge = new TerminalHITLBridge({
      eventBus,
      logger,
      send: (message) => dispatch({ kind: "sendKeyboard", ...message }),
      respondToConnectionHITL: async (requestId, accepted) => {
        const agents = findAgents();
        if (!agents) throw new Error("The assistant has ended");
        await agents.respondToConnectionHITL(requestId, accepted);
      },
      listOpenRequests: async () => {
        const manager = await findAgents()?.getHITLManager();
        return manager?.queryRequests({ status: "pending" }) ?? [];
      },
    });
    bridge.start();
    terminal.setHitlBridge(bridge);
    agentEngine.setHitlBridge?.(bridge);
    this.#hitlBridge = bridge;
  }

  #stopHitlBridge(): void {
    this.#hitlBridge?.stop();
    this.#hitlBridge = null;
    this.#parts.externalDeps?.agentEngine.setHitlBridge?.(null);
  }
}

import type { ApiClientOptions } from "grammy";
import { TerminalEvent } from "../../../../../shared/channels/terminal.ts";
import type { LinkCode, LinkStatus, TokenCheck } from "../../../../../shared/terminal/terminal-state.ts";
import { withinTime } from "../../../core/workers/within-time.ts";
import { messageOf } from "../../../libs/message-of.ts";
import type { BotRunner } from "../bot-runner.ts";
import type { TerminalConnection } from "../terminal-connection.ts";
import type { TerminalExternalDeps } from "../terminal-external-deps.ts";
import { askBotIdentity } from "./ask-bot-identity.ts";
import type { GatekeeperBot } from "./create-gatekeeper-bot.ts";
import { LinkCodeService, type LinkedUser } from "./link-code-service.ts";

export interface TerminalSetupParts {
  readonly externalDeps: TerminalExternalDeps | undefined;
  readonly connection: TerminalConnection;
  readonly runner: Pick<BotRunner, "startBot" | "stopBot">;
  readonly publish: (event: string, data: unknown) => void;
  /** Waits until whatever is done to a bot has ended. */
  readonly inTurn: (work: () => Promise<void>) => Promise<void>;
  readonly client: ApiClientOptions | undefined;
}

const STOP_TIMEOUT_MS = 10_000;
/** As long as the window shows the setup, it asks for the link again and again. */
const ABANDONED_AFTER_MS = 15 * 60_000;
const BOT_API_TOKEN = /^\d+:/;

const NOT_LINKED: LinkStatus = {
  hasActiveCode: false,
  expiresAt: null,
  attemptsRemaining: 0,
  linked: false,
  linkedUserId: null,
  linkedChatId: null,
};

/** Sets a bot up: takes its token and finds out with a code who its owner is. */
export class TerminalSetup {
  readonly #parts: TerminalSetupParts;
  #gatekeeperBot: GatekeeperBot | null = null;
  #gatekeeperToken: string | null = null;
  #linkCodeService: LinkCodeService | null = null;
  #linkCompletedInfo: LinkedUser | null = null;
  #cleanupTimer: NodeJS.Timeout | undefined;

  constructor(parts: TerminalSetupParts) {
    this.#parts = parts;
  }

  get isWaitingForOwner(): boolean {
    return this.#gatekeeperBot !== null;
  }

  /** Stores nothing. */
  async validateToken(token: string): Promise<TokenCheck> {
    if (!token) return { valid: false, error: "Token is required" };
    try {
      return { valid: true, ...(await askBotIdentity(token, this.#parts.client)) };
    } catch (error) {
      return { valid: false, error: messageOf(error) };
    }
  }

  async startGatekeeper(token: string, externalDeps: TerminalExternalDeps): Promise<void> {
    const { connection, runner, client } = this.#parts;
    const { logger } = externalDeps;
    this.#awaitWizard();
    // First of all, so that nothing changes for a token that is refused.
    const identity = BOT_API_TOKEN.test(token) ? await askBotIdentity(token, client) : undefined;
    await this.#stopGatekeeper();
    await runner.stopBot();
    await externalDeps.setToken(token);
    this.#gatekeeperToken = token;
    if (identity) externalDeps.setBotIdentity(identity);
    externalDeps.setSetupState("token_only");
    const { createGatekeeperBot } = await import("./create-gatekeeper-bot.ts");
    const linkCodeService = new LinkCodeService();
    const gatekeeper = createGatekeeperBot({
      token,
      linkCodeService,
      logger,
      client,
      onLinkCompleted: (userId, chatId) =>
        this.#parts.inTurn(async () => {
          if (this.#gatekeeperBot === gatekeeper) await this.#completeLink({ userId, chatId }, externalDeps);
        }),
      onReachable: (isReachable) => {
        if (this.#gatekeeperBot === gatekeeper) connection.isOffline = !isReachable;
      },
      onFailure: (error) => {
        if (this.#gatekeeperBot === gatekeeper) this.#endFailed(error);
      },
    });
    this.#gatekeeperBot = gatekeeper;
    this.#linkCodeService = linkCodeService;
    this.#linkCompletedInfo = null;
    gatekeeper.start();
    connection.set("connecting");
    this.#awaitWizard();
    logger.info("Gatekeeper bot started");
  }

  /** Null while no bot waits for a code. */
  generateLinkCode(): LinkCode | null {
    this.#awaitWizard();
    return this.#linkCodeService?.generate() ?? null;
  }

  getLinkStatus(): LinkStatus {
    this.#awaitWizard();
    if (this.#linkCodeService) return this.#linkCodeService.getStatus();
    const linked = this.#linkCompletedInfo;
    if (!linked) return NOT_LINKED;
    return { ...NOT_LINKED, linked: true, linkedUserId: linked.userId, linkedChatId: linked.chatId };
  }

  /** Takes the bot away. False when something of it could not be deleted. */
  async cleanup(reason: string): Promise<boolean> {
    const { externalDeps, connection, runner, publish } = this.#parts;
    await this.stop();
    this.#linkCompletedInfo = null;
    // Without its token and owner it must not go on.
    await runner.stopBot();
    const identity = externalDeps?.getBotIdentity();
    if (identity) await externalDeps?.agentEngine.cancelReplies(String(identity.botId));
    const isClean = this.#forgetAll();
    connection.set("disconnected");
    publish(TerminalEvent.SETUP_CLEANUP, { reason, timestamp: Date.now() });
    externalDeps?.logger.info("Setup cleaned up", { reason });
    return isClean;
  }

  async stop(): Promise<void> {
    this.#cancelCleanup();
    await this.#stopGatekeeper();
    this.#gatekeeperToken = null;
    this.#dropLinkCodes();
  }

  async #completeLink(linked: LinkedUser, externalDeps: TerminalExternalDeps): Promise<void> {
    const { runner, publish } = this.#parts;
    const { logger } = externalDeps;
    this.#cancelCleanup();
    try {
      externalDeps.setOwnership(linked.userId, linked.chatId);
      externalDeps.setSetupState("linked");
      publish(TerminalEvent.LINK_COMPLETED, { ...linked, timestamp: Date.now() });
      this.#linkCompletedInfo = linked;
      await this.#stopGatekeeper();
      this.#dropLinkCodes();
      await runner.startBot(this.#gatekeeperToken ?? undefined);
      this.#gatekeeperToken = null;
      logger.info("Transitioned from gatekeeper to full mode");
    } catch (error) {
      logger.error("Failed to transition to full mode", { error: messageOf(error) });
      publish(TerminalEvent.ERROR, { message: "Failed to complete setup", timestamp: Date.now() });
    }
  }

  /** Telegram doesn't let the gatekeeper go on. */
  #endFailed({ message }: Error): void {
    const { connection, publish } = this.#parts;
    this.#gatekeeperBot = null;
    this.#gatekeeperToken = null;
    this.#dropLinkCodes();
    connection.set("disconnected", message);
    publish(TerminalEvent.ERROR, { message, timestamp: Date.now() });
  }

  async #stopGatekeeper(): Promise<void> {
    const gatekeeper = this.#gatekeeperBot;
    this.#gatekeeperBot = null;
    if (!gatekeeper) return;
    try {
      // Without a network, its last words would be waited for without end.
      await withinTime(STOP_TIMEOUT_MS, "The gatekeeper bot didn't end in time", gatekeeper.stop());
    } catch (error) {
      this.#parts.externalDeps?.logger.warn("Error during gatekeeper stop", { error: messageOf(error) });
    }
  }

  #dropLinkCodes(): void {
    this.#linkCodeService?.clear();
    this.#linkCodeService = null;
  }

  #forgetAll(): boolean {
    const { externalDeps } = this.#parts;
    if (!externalDeps) return true;
    const steps = [
      () => externalDeps.deleteToken(),
      () => externalDeps.clearTerminalSettings(),
      () => externalDeps.setSetupState("unconfigured"),
    ];
    const failures = steps.flatMap((step) => {
      try {
        step();
        return [];
      } catch (error) {
        return [messageOf(error)];
      }
    });
    if (failures.length > 0) externalDeps.logger.error("Cleanup failed", { failures });
    return failures.length === 0;
  }

  /** A setup that nobody looks at any more is undone: its bot would wait for a code for ever. */
  #awaitWizard(): void {
    if (!this.#gatekeeperBot) return;
    this.#cancelCleanup();
    this.#cleanupTimer = setTimeout(() => {
      void this.#parts.inTurn(async () => {
        if (this.#gatekeeperBot) await this.cleanup("Setup abandoned");
      });
    }, ABANDONED_AFTER_MS);
  }

  #cancelCleanup(): void {
    clearTimeout(this.#cleanupTimer);
  }
}

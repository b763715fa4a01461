import type { ApiClientOptions } from "grammy";
import { messageOf } from "../../../libs/message-of.ts";
import type { CommandContext } from "../commands/command-context.ts";
import type { CommandRouter } from "../commands/command-router.ts";
import { createCommandRouter } from "../commands/create-command-router.ts";
import { BotStateKeeper } from "./bot-state-keeper.ts";
import { createTerminalBot } from "./create-terminal-bot.ts";
import { FragmentCoalescer } from "./fragment-coalescer.ts";
import type { CallbackEvent, CommandEvent, InboundEvent } from "./inbound-event.ts";
import type { OutboundDispatcher } from "./outbound-action.ts";
import { type RepliedTo, toQuestion } from "./question.ts";
import { toChatId } from "./session-key.ts";
import { TerminalAccessPolicy } from "./terminal-access-policy.ts";
import { TerminalAgentBridge } from "./terminal-agent-bridge.ts";
import type { TerminalConfig } from "./terminal-config.ts";
import type { TerminalBot, TerminalInstance } from "./terminal-instance.ts";
import type { ApprovalAnswers, TerminalDeps } from "./terminal-services.ts";
import { TerminalSessionQueue } from "./terminal-session-queue.ts";
import { TextDebounceBuffer } from "./text-debounce-buffer.ts";
import { UpdateDeduplicator } from "./update-deduplicator.ts";

/** Together ten seconds: without a network, work can wait for ever, but the application doesn't. */
const DRAIN_LIMIT_MS = 6_000;
const FAREWELL_LIMIT_MS = 3_000;
const LAST_DRAIN_LIMIT_MS = 500;

/** Puts a bot together. `client` leads it to another server than Telegram's. */
export function createTerminal(
  config: TerminalConfig,
  deps: TerminalDeps,
  client?: ApiClientOptions,
): TerminalInstance {
  return new Terminal(config, deps, client);
}

/** Leads what the owner writes through the stages that gather it, to a command or to the agent. */
class Terminal implements TerminalInstance {
  readonly botInstance: TerminalBot;

  readonly #deps: TerminalDeps;
  readonly #keeper = new BotStateKeeper();
  readonly #queue: TerminalSessionQueue;
  readonly #agent: TerminalAgentBridge;
  readonly #ownerId: number | null;
  readonly #texts: TextDebounceBuffer;
  readonly #fragments: FragmentCoalescer;
  readonly #router: CommandRouter;
  readonly #dispatch: OutboundDispatcher;
  #hitlBridge: ApprovalAnswers | undefined;

  constructor(config: TerminalConfig, deps: TerminalDeps, client?: ApiClientOptions) {
    const { logger, onFailure, onReachable } = deps;
    this.#deps = deps;
    this.#queue = new TerminalSessionQueue(config.maxQueueDepth, logger);
    this.#ownerId = config.authorizedUserId;
    const botId = botIdOf(config);
    this.#agent = new TerminalAgentBridge(deps.agentEngine, config.agentTimeoutMs, logger, botId);
    // Of what the bot has written, only answers: what a search has found may come from a closed source.
    const mayGoAlong = ({ fromUserId, messageId }: RepliedTo) =>
      String(fromUserId) !== botId || this.#agent.hasWritten(messageId);
    this.#texts = new TextDebounceBuffer(config.debounceWindowMs, (key, question, messageId) => {
      const session = this.#keeper.getSession(key);
      const message = { messageId, attached: question.attached };
      void this.#agent.processText(key, question.text, toChatId(key), session, this.#dispatch, message);
    });
    this.#fragments = new FragmentCoalescer(config.fragmentCoalesceWindowMs, (key, event) =>
      this.#texts.add(key, toQuestion(event, mayGoAlong), event.messageId),
    );
    this.#router = createCommandRouter(async ({ event, sessionKey }) => {
      const text = `/${event.command} ${event.args}`.trim();
      this.#texts.add(sessionKey, toQuestion({ ...event, text }, mayGoAlong), event.messageId);
    });
    this.botInstance = createTerminalBot({
      config,
      logger,
      onFailure,
      onReachable,
      client,
      accessPolicy: new TerminalAccessPolicy(config.authorizedUserId),
      dedupe: new UpdateDeduplicator(config.dedupeCacheTtlMs),
      queue: this.#queue,
      areUpdatesSafe: () => !this.#hasPending(),
      pipelineHandler: (sessionKey, event) => this.#handleEvent(sessionKey, event),
    });
    this.#dispatch = this.botInstance.createDispatcher();
  }

  async start(): Promise<void> {
    this.#keeper.setStartedAt(Date.now());
    // A private chat has the number of the person in it. Who is no longer the owner gets no answers.
    if (this.#ownerId !== null) await this.#agent.resumeReplies(String(this.#ownerId), this.#dispatch);
    this.botInstance.start();
    this.botInstance.bot.api
      .setMyCommands(this.#router.getTelegramCommands())
      .catch((error: unknown) =>
        this.#deps.logger.warn("The command menu could not be set", { error: messageOf(error) }),
      );
  }

  async stop(): Promise<void> {
    this.#agent.owe();
    this.#releasePending();
    await atMost(DRAIN_LIMIT_MS, this.#drain());
    await atMost(FAREWELL_LIMIT_MS, this.botInstance.stop());
    // What came in meanwhile counts as received and won't come again.
    await atMost(LAST_DRAIN_LIMIT_MS, this.#queue.drain());
    this.#releasePending();
    await atMost(LAST_DRAIN_LIMIT_MS, this.#drain());
    this.botInstance.close();
    this.#keeper.setStartedAt(null);
  }

  dispose(): void {
    this.#agent.owe();
    this.botInstance.close();
    this.#texts.dispose();
    this.#fragments.dispose();
  }

  getBotState() {
    return this.#keeper.state;
  }

  getRegisteredCommands() {
    return this.#router
      .getCommands()
      .map(({ name, description, example }) => ({ name, description, example }));
  }

  setHitlBridge(bridge: ApprovalAnswers | undefined): void {
    this.#hitlBridge = bridge;
  }

  async #handleEvent(sessionKey: string, event: InboundEvent): Promise<void> {
    this.#keeper.countMessage(sessionKey);
    this.#deps.onMessage?.(event.chatId, event.kind);
    switch (event.kind) {
      case "command":
        return this.#router.handle(this.#buildContext(sessionKey, event));
      case "callback":
        return this.#handlePressedButton(sessionKey, event);
      case "text":
        return this.#fragments.process(sessionKey, event);
    }
  }

  async #handlePressedButton(sessionKey: string, pressed: CallbackEvent): Promise<void> {
    const { data, callbackId } = pressed;
    const event = { ...pressed, kind: "command", command: "", args: data, timestamp: Date.now() } as const;
    const isHandled = await this.#router.handleCallback(data, this.#buildContext(sessionKey, event));
    if (!isHandled) await this.#dispatch({ kind: "answerCallback", callbackId });
  }

  #buildContext(sessionKey: string, event: CommandEvent): CommandContext {
    const { search, models, threads } = this.#deps;
    return {
      event,
      sessionKey,
      botState: this.#keeper.state,
      dispatch: this.#dispatch,
      deps: { search, models, threads, hitlBridge: this.#hitlBridge },
      getSession: () => this.#keeper.getSession(sessionKey),
      updateSession: (patch) => this.#keeper.updateSession(sessionKey, patch),
    };
  }

  /** Whether there is something that only this process knows. */
  #hasPending(): boolean {
    const { pendingCount } = this.#fragments;
    return (
      this.#queue.activeSessionCount + pendingCount + this.#texts.pendingCount > 0 || this.#agent.isSubmitting
    );
  }

  async #drain(): Promise<void> {
    await this.#queue.drain();
    await this.#agent.submitAll();
  }

  // In this order: each may pass something on to the next.
  #releasePending(): void {
    this.#fragments.flushAll();
    this.#texts.flushAll();
  }
}

/** What stands before it in the token is no secret. */
function botIdOf({ botToken }: TerminalConfig): string {
  return /^\d+(?=:)/.exec(botToken)?.[0] ?? "";
}

async function atMost(limitMs: number, work: Promise<void>): Promise<void> {
  const { promise: limit, resolve } = Promise.withResolvers<void>();
  const timer = setTimeout(resolve, limitMs);
  try {
    await Promise.race([work, limit]);
  } finally {
    clearTimeout(timer);
  }
}

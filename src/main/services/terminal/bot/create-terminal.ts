import type { ApiClientOptions } from "grammy";
import type { CommandContext } from "../commands/command-context.ts";
import { createCommandRouter } from "../commands/create-command-router.ts";
import { AlbumBuffer } from "./album-buffer.ts";
import { BotStateKeeper } from "./bot-state-keeper.ts";
import { createTerminalBot } from "./create-terminal-bot.ts";
import { FragmentCoalescer } from "./fragment-coalescer.ts";
import type { CallbackEvent, CommandEvent, InboundEvent } from "./inbound-event.ts";
import type { OutboundDispatcher } from "./outbound-action.ts";
import { toChatId } from "./session-key.ts";
import { TerminalAccessPolicy } from "./terminal-access-policy.ts";
import { TerminalAgentBridge } from "./terminal-agent-bridge.ts";
import type { TerminalConfig } from "./terminal-config.ts";
import type { TerminalInstance } from "./terminal-instance.ts";
import type { ApprovalAnswers, TerminalDeps } from "./terminal-services.ts";
import { TerminalSessionQueue } from "./terminal-session-queue.ts";
import { TextDebounceBuffer } from "./text-debounce-buffer.ts";
import { UpdateDeduplicator } from "./update-deduplicator.ts";

/** Together ten seconds: without a network, work can wait for ever, but the application doesn't. */
const DRAIN_LIMIT_MS = 6_500;
const FAREWELL_LIMIT_MS = 3_000;

/** Puts a bot together. `client` leads it to another server than Telegram's. */
export function createTerminal(
  config: TerminalConfig,
  deps: TerminalDeps,
  client?: ApiClientOptions,
): TerminalInstance {
  const { logger } = deps;
  const keeper = new BotStateKeeper();
  const queue = new TerminalSessionQueue(config.maxQueueDepth, logger);
  const agent = new TerminalAgentBridge(deps.agentEngine, config.agentTimeoutMs, logger);
  let hitlBridge: ApprovalAnswers | undefined;

  const texts = new TextDebounceBuffer(config.debounceWindowMs, (sessionKey, text) => {
    void agent.processText(sessionKey, text, toChatId(sessionKey), keeper.getSession(sessionKey), dispatch);
  });
  const fragments = new FragmentCoalescer(config.fragmentCoalesceWindowMs, (sessionKey, event) =>
    texts.add(sessionKey, event.text),
  );
  const albums = new AlbumBuffer(config.albumBufferTimeoutMs, (sessionKey, event) => {
    void agent.handleEvent(sessionKey, event, keeper.getSession(sessionKey), dispatch);
  });
  const router = createCommandRouter(async ({ event, sessionKey }) =>
    texts.add(sessionKey, `/${event.command} ${event.args}`.trim()),
  );

  const buildContext = (sessionKey: string, event: CommandEvent): CommandContext => ({
    event,
    sessionKey,
    botState: keeper.state,
    dispatch,
    deps: { search: deps.search, models: deps.models, threads: deps.threads, hitlBridge },
    getSession: () => keeper.getSession(sessionKey),
    updateSession: (patch) => keeper.updateSession(sessionKey, patch),
  });

  const handlePressedButton = async (sessionKey: string, pressed: CallbackEvent): Promise<void> => {
    const { data, callbackId } = pressed;
    const event = { ...pressed, kind: "command", command: "", args: data, timestamp: Date.now() } as const;
    const isHandled = await router.handleCallback(data, buildContext(sessionKey, event));
    if (!isHandled) await dispatch({ kind: "answerCallback", callbackId });
  };

  const handleEvent = async (sessionKey: string, event: InboundEvent): Promise<void> => {
    keeper.countMessage(sessionKey);
    deps.onMessage?.(event.chatId, event.kind);
    switch (event.kind) {
      case "command":
        return router.handle(buildContext(sessionKey, event));
      case "callback":
        return handlePressedButton(sessionKey, event);
      case "text":
        return fragments.process(sessionKey, event);
      case "media":
        return albums.process(sessionKey, event);
    }
  };

  const botInstance = createTerminalBot({
    config,
    accessPolicy: new TerminalAccessPolicy(config.authorizedUserId),
    dedupe: new UpdateDeduplicator(config.dedupeCacheTtlMs),
    queue,
    pipelineHandler: handleEvent,
    logger,
    onFailure: deps.onFailure,
    onReachable: deps.onReachable,
    client,
  });
  const dispatch: OutboundDispatcher = botInstance.createDispatcher();

  const releasePending = () => {
    fragments.flushAll();
    texts.flushAll();
    albums.flushAll();
  };
  return {
    botInstance,
    start: async () => {
      keeper.setStartedAt(Date.now());
      botInstance.start();
      botInstance.bot.api
        .setMyCommands(router.getTelegramCommands())
        .catch((error: Error) => logger.warn("The command menu could not be set", { error: error.message }));
    },
    stop: async () => {
      releasePending();
      await atMost(DRAIN_LIMIT_MS, queue.drain());
      await atMost(FAREWELL_LIMIT_MS, botInstance.stop());
      // What came in meanwhile counts as received and won't come again.
      releasePending();
      keeper.setStartedAt(null);
    },
    dispose: () => {
      texts.dispose();
      fragments.dispose();
      albums.dispose();
    },
    getBotState: () => keeper.state,
    getRegisteredCommands: () =>
      router.getCommands().map(({ name, description, example }) => ({ name, description, example })),
    setHitlBridge: (bridge) => {
      hitlBridge = bridge;
    },
  };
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

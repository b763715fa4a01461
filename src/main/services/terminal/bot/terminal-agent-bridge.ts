import type { NamedLogger } from "../../../core/logging/named-logger.ts";
import { messageOf } from "../../../libs/message-of.ts";
import { AgentTimeoutError } from "./agent-timeout-error.ts";
import type { SessionState } from "./bot-state.ts";
import type { InboundEvent, MediaEvent } from "./inbound-event.ts";
import type { OutboundDispatcher } from "./outbound-action.ts";
import type { AgentChatOptions, TerminalEngine } from "./terminal-services.ts";

const QUEUE_WAIT_NOTICE = "The assistant is still busy with something else. Your answer will follow.";
const FAILURE = "Sorry, something went wrong while processing your message. Please try again.";
/** Telegram refuses an empty text. To call that a failure would have the owner ask for the same thing again. */
const NO_WORDS = "The assistant has finished without writing an answer.";

/** Puts what the owner writes to the agent, and sends its answer back. */
export class TerminalAgentBridge {
  readonly #engine: TerminalEngine;
  readonly #timeoutMs: number;
  readonly #logger: NamedLogger;

  constructor(engine: TerminalEngine, timeoutMs: number, logger: NamedLogger) {
    this.#engine = engine;
    this.#timeoutMs = timeoutMs;
    this.#logger = logger;
  }

  async handleEvent(
    sessionKey: string,
    event: InboundEvent,
    session: SessionState,
    dispatch: OutboundDispatcher,
  ): Promise<void> {
    switch (event.kind) {
      case "text":
        return this.processText(sessionKey, event.text, event.chatId, session, dispatch);
      case "media":
        return this.processMedia(sessionKey, event, session, dispatch);
      case "command":
      case "callback":
        this.#logger.warn(`Unexpected ${event.kind} event in agent bridge`, { sessionKey });
    }
  }

  async processMedia(
    sessionKey: string,
    event: MediaEvent,
    session: SessionState,
    dispatch: OutboundDispatcher,
  ): Promise<void> {
    await this.processText(sessionKey, describeMedia(event), event.chatId, session, dispatch);
  }

  async processText(
    sessionKey: string,
    text: string,
    chatId: string,
    session: SessionState,
    dispatch: OutboundDispatcher,
  ): Promise<void> {
    // A sign of life only: the answer doesn't depend on it.
    dispatch({ kind: "typing", chatId }).catch((error: unknown) =>
      this.#logger.warn("The typing sign could not be sent", { sessionKey, error: messageOf(error) }),
    );
    try {
      const send = (markdown: string) =>
        dispatch({ kind: "sendText", chatId, text: markdown, format: "markdown" });
      const threadId = session.threadId ?? (await this.#engine.getOrCreateThread(sessionKey));
      const answer = await this.#ask(threadId, text, session.selectedModel, {
        source: "kestrune-terminal",
        chatId,
        sessionKey,
        onQueueWait: sendOnce(() => dispatch({ kind: "sendText", chatId, text: QUEUE_WAIT_NOTICE })),
        onLateAnswer: send,
      });
      await send(answer.trim() || NO_WORDS);
    } catch (error) {
      this.#logger.error("Agent bridge error", { sessionKey, error: messageOf(error) });
      await this.#apologise(error, sessionKey, chatId, dispatch);
    }
  }

  async #ask(
    threadId: string,
    prompt: string,
    modelId: string | undefined,
    options: AgentChatOptions,
  ): Promise<string> {
    const answer = this.#engine.chat(threadId, prompt, modelId, options);
    if (this.#engine.handlesTimeouts) return (await answer).text;
    const { promise: timeout, reject } = Promise.withResolvers<never>();
    const timer = setTimeout(() => reject(new AgentTimeoutError(this.#timeoutMs)), this.#timeoutMs);
    try {
      return (await Promise.race([answer, timeout])).text;
    } finally {
      clearTimeout(timer);
    }
  }

  async #apologise(
    reason: unknown,
    sessionKey: string,
    chatId: string,
    dispatch: OutboundDispatcher,
  ): Promise<void> {
    const text =
      reason instanceof AgentTimeoutError
        ? `Sorry, the AI took too long to respond (>${Math.round(reason.timeoutMs / 1_000)}s). Please try again.`
        : FAILURE;
    try {
      await dispatch({ kind: "sendText", chatId, text });
    } catch (error) {
      this.#logger.error("The apology could not be sent", { sessionKey, error: messageOf(error) });
    }
  }
}

function describeMedia({ caption, attachments }: MediaEvent): string {
  const lines = attachments.map(({ type, fileName, fileId }) => `[${type}: ${fileName ?? fileId}]`);
  return [...(caption ? [caption] : []), ...lines].join("\n") || "[media received]";
}

function sendOnce(send: () => Promise<void>): () => Promise<void> {
  let sent: Promise<void> | undefined;
  return () => {
    sent ??= send();
    return sent;
  };
}

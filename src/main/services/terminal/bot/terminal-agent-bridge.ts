import type { NamedLogger } from "../../../core/logging/named-logger.ts";
import { messageOf } from "../../../libs/message-of.ts";
import { ModelOutOfReachError } from "../../agent/errors/model-out-of-reach-error.ts";
import { AgentTimeoutError } from "./agent-timeout-error.ts";
import type { SessionState } from "./bot-state.ts";
import type { OutboundDispatcher } from "./outbound-action.ts";
import { toSessionKey } from "./session-key.ts";
import type { AgentChatOptions, TerminalEngine } from "./terminal-services.ts";

const QUEUE_WAIT_NOTICE = "The assistant is still busy with something else. Your answer will follow.";
const FAILURE = "Sorry, something went wrong while processing your message. Please try again.";
/** Telegram refuses an empty text. To call that a failure would have the owner ask for the same thing again. */
const NO_WORDS = "The assistant has finished without writing an answer.";

interface ReplyPlace {
  readonly sessionKey: string;
  readonly chatId: string;
  readonly replyToMessageId?: number;
  /** The message was answered already, with a promise that nothing may have come of. */
  readonly isLate?: boolean;
}

interface AskedMessage {
  readonly messageId?: number;
  readonly attached?: readonly string[];
}

type Ask = (options: AgentChatOptions) => Promise<{ readonly text: string }>;

/** Puts what the owner writes to the agent, and sends its answer back. */
export class TerminalAgentBridge {
  readonly #engine: TerminalEngine;
  readonly #timeoutMs: number;
  readonly #logger: NamedLogger;
  readonly #botId: string;
  /** Of the messages that the engine has yet to take over. */
  readonly #submissions = new Set<Promise<void>>();
  /** Messages that Telegram may send again, since the application ended right after it had taken them over. */
  readonly #takenOver = new Set<number>();
  /** Each gives up waiting for an answer that the engine writes anyway. */
  readonly #waits = new Set<() => void>();
  /** The messages of its answers. */
  readonly #written = new Set<number>();
  #isOwing = false;

  constructor(engine: TerminalEngine, timeoutMs: number, logger: NamedLogger, botId: string) {
    this.#engine = engine;
    this.#timeoutMs = timeoutMs;
    this.#logger = logger;
    this.#botId = botId;
  }

  async processText(
    sessionKey: string,
    text: string,
    chatId: string,
    session: SessionState,
    dispatch: OutboundDispatcher,
    { messageId, attached }: AskedMessage = {},
  ): Promise<void> {
    if (messageId !== undefined && this.#takenOver.has(messageId)) return;
    // A sign of life only: the answer doesn't depend on it.
    dispatch({ kind: "typing", chatId }).catch((error: unknown) =>
      this.#logger.warn("The typing sign could not be sent", { sessionKey, error: messageOf(error) }),
    );
    const onQueueWait = sendOnce(() => dispatch({ kind: "sendText", chatId, text: QUEUE_WAIT_NOTICE }));
    const endSubmission = this.#beginSubmission();
    await this.#answer({ sessionKey, chatId }, dispatch, async ({ onSubmit, ...options }) => {
      const threadId = session.threadId ?? (await this.#engine.getOrCreateThread(sessionKey));
      return this.#engine.chat(threadId, text, {
        ...options,
        botId: this.#botId,
        messageId,
        attached,
        onQueueWait,
        onSubmit: (executionId) => {
          onSubmit?.(executionId);
          endSubmission();
        },
      });
    });
    endSubmission();
  }

  /** From now on, answers are owed: whoever starts the next bot has them sent. */
  owe(): void {
    this.#isOwing = true;
    for (const giveUp of this.#waits) giveUp();
  }

  /** Whether the message is an answer that was sent since the start. */
  hasWritten(messageId: number | undefined): boolean {
    return messageId !== undefined && this.#written.has(messageId);
  }

  get isSubmitting(): boolean {
    return this.#submissions.size > 0;
  }

  /** Waits until the engine has taken over all messages: it answers them even if the application ends. */
  async submitAll(): Promise<void> {
    await Promise.all(this.#submissions);
  }

  /**
   * Has the answers sent that could not be sent earlier, each as a reply to its message. To be called before messages
   * arrive. Never fails.
   */
  async resumeReplies(chatId: string, dispatch: OutboundDispatcher): Promise<void> {
    const sessionKey = toSessionKey(chatId);
    try {
      const owed = await this.#engine.listOwedReplies({ botId: this.#botId, chatId });
      for (const reply of owed) {
        this.#takenOver.add(reply.messageId);
        const place = { replyToMessageId: reply.messageId, isLate: reply.type === "workflow" };
        void this.#answer({ sessionKey, chatId, ...place }, dispatch, (options) =>
          this.#engine.resumeChat(reply, options),
        );
      }
    } catch (error) {
      this.#logger.error("Earlier messages stay unanswered", { sessionKey, error: messageOf(error) });
    }
  }

  #beginSubmission(): () => void {
    const { promise: submission, resolve } = Promise.withResolvers<void>();
    this.#submissions.add(submission);
    return () => {
      this.#submissions.delete(submission);
      resolve();
    };
  }

  async #answer(place: ReplyPlace, dispatch: OutboundDispatcher, ask: Ask): Promise<void> {
    const { sessionKey, isLate, ...target } = place;
    const onSent = (messageId: number) => void this.#written.add(messageId);
    const send = (text: string) =>
      dispatch({ kind: "sendText", ...target, text: nameCommand(text), format: "markdown", onSent });
    let executionId: string | undefined;
    let isSent = true;
    try {
      const { text } = await this.#awaitAnswer((onSubmit) =>
        ask({
          source: "kestrune-terminal",
          chatId: place.chatId,
          sessionKey,
          onLateAnswer: send,
          onSubmit: (id) => {
            executionId = id;
            onSubmit();
          },
        }),
      );
      if (text.trim() || !isLate) await send(text.trim() || NO_WORDS);
    } catch (error) {
      const details = { sessionKey, error: messageOf(error) };
      if (this.#isOwing) this.#logger.info("An answer is owed until the next start", details);
      else this.#logger.error("Agent bridge error", details);
      isSent = !this.#isOwing && !isLate && (await this.#apologise(error, place, dispatch));
    }
    if (executionId !== undefined) await this.#engine.endReply(executionId, isSent);
  }

  /** Until the bot is stopped, but not before the engine has taken the message over. */
  async #awaitAnswer<Answer>(ask: (onSubmit: () => void) => Promise<Answer>): Promise<Answer> {
    const { promise: end, reject } = Promise.withResolvers<never>();
    const giveUp = () => reject(new Error("The bot was stopped"));
    const answer = ask(() => {
      this.#waits.add(giveUp);
      if (this.#isOwing) giveUp();
    });
    try {
      return await Promise.race([this.#withinTime(answer), end]);
    } finally {
      this.#waits.delete(giveUp);
    }
  }

  async #withinTime<Answer>(answer: Promise<Answer>): Promise<Answer> {
    if (this.#engine.handlesTimeouts) return answer;
    const { promise: timeout, reject } = Promise.withResolvers<never>();
    const timer = setTimeout(() => reject(new AgentTimeoutError(this.#timeoutMs)), this.#timeoutMs);
    try {
      return await Promise.race([answer, timeout]);
    } finally {
      clearTimeout(timer);
    }
  }

  /** Whether that could be sent. */
  async #apologise(
    reason: unknown,
    { sessionKey, chatId, replyToMessageId }: ReplyPlace,
    dispatch: OutboundDispatcher,
  ): Promise<boolean> {
    try {
      await dispatch({ kind: "sendText", chatId, replyToMessageId, text: explain(reason) });
      return true;
    } catch (error) {
      this.#logger.error("The apology could not be sent", { sessionKey, error: messageOf(error) });
      return false;
    }
  }
}

function explain(reason: unknown): string {
  if (reason instanceof AgentTimeoutError) {
    return `Sorry, the AI took too long to respond (>${Math.round(reason.timeoutMs / 1_000)}s). Please try again.`;
  }
  const isOutOfReach = reason instanceof Error && ModelOutOfReachError.is(reason.cause);
  return isOutOfReach ? nameCommand(reason.message) : FAILURE;
}

/** Whoever is advised to choose another model does it with a command here. */
const nameCommand = (text: string): string =>
  text.replace(/(can’t be reached\. .+, or choose another model)\.$/, "$1 with /model.");

function sendOnce(send: () => Promise<void>): () => Promise<void> {
  let sent: Promise<void> | undefined;
  return () => {
    sent ??= send();
    return sent;
  };
}

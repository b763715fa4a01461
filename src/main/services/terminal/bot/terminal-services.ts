import type { NamedLogger } from "../../../core/logging/named-logger.ts";
import type { OwedReply } from "../../agent/jobs/owed-reply.ts";

export interface AgentChatOptions {
  readonly source: "kestrune-terminal";
  readonly chatId: string;
  readonly sessionKey: string;
  /** What is answered, for a reply that can only be sent once the bot runs again. */
  readonly botId?: string;
  readonly messageId?: number | undefined;
  /** Texts that go along with the prompt, but aren't the owner's words. */
  readonly attached?: readonly string[] | undefined;
  /** Called as soon as the answer is sure to be written, even if the application ends meanwhile. */
  readonly onSubmit?: (executionId: string) => void;
  /** Called when the run waits long for its turn. */
  readonly onQueueWait?: (run: { readonly executionId: string; readonly threadId: string }) => Promise<void>;
  /** Called with what the answer has promised for later. */
  readonly onLateAnswer?: (text: string) => Promise<void>;
}

/** Puts a prompt to the agent and waits for its answer. */
export interface TerminalEngine {
  /** Whether `chat` gives up by itself, with an `AgentTimeoutError`. */
  readonly handlesTimeouts: boolean;
  chat(threadId: string, prompt: string, options: AgentChatOptions): Promise<{ readonly text: string }>;
  getOrCreateThread(sessionKey: string): Promise<string>;
  /** What waits for an answer in a chat, unless that is in hand already. */
  listOwedReplies(chat: Pick<OwedReply, "botId" | "chatId">): Promise<readonly OwedReply[]>;
  /** Waits for the answer, if it isn't written yet. The text is empty where there is nothing to say. */
  resumeChat(reply: OwedReply, options: AgentChatOptions): Promise<{ readonly text: string }>;
  /** To be called once the answer was sent, or can't be. In the latter case it is still owed. */
  endReply(executionId: string, isSent: boolean): Promise<void>;
  /** Ends the runs whose answers a bot owes, for one that won't come back. Never fails. */
  cancelReplies(botId: string): Promise<void>;
}

export interface TerminalThreads {
  /** The model that answers next in the session's thread, or begins one, if that is known yet. */
  findModel(sessionKey: string): Promise<string | undefined>;
  /** The one that the owner has chosen for it. */
  findChosenModel(sessionKey: string): Promise<string | undefined>;
  /** Has the session's thread go on with this model. Tells whether something was said there already. */
  keepModel(sessionKey: string, modelId: string): Promise<boolean>;
  /** The session goes on in a new thread, with the model that was chosen for the former one. */
  clearThread(sessionKey: string): Promise<void>;
}

export interface TerminalModelOption {
  readonly id: string;
  readonly displayName: string;
  readonly provider: string;
  /** Who gets what is said to it, unless it is on this computer. */
  readonly service?: string;
}

export interface TerminalModels {
  getAvailableModels(): Promise<readonly TerminalModelOption[]>;
  getConnectionDefaultModel?(): Promise<string | null | undefined>;
  setConnectionDefaultModel?(modelId: string): Promise<void>;
}

export interface TerminalSearch {
  /** Rejects when the search failed. */
  search(
    query: string,
    limit: number,
  ): Promise<readonly { readonly title: string; readonly snippet: string; readonly blockId: string }[]>;
  getBlock(blockId: string): Promise<{ readonly title: string; readonly content: string } | null>;
}

export interface ApprovalAnswers {
  /** Whether the answer counted: false when the request is no longer open. */
  handleConfirm(requestId: string, accepted: boolean): Promise<boolean>;
}

/** What the commands work with. */
export interface CommandServices {
  readonly search: TerminalSearch;
  readonly models: TerminalModels;
  readonly threads: TerminalThreads;
  readonly hitlBridge?: ApprovalAnswers;
}

export interface TerminalDeps {
  readonly agentEngine: TerminalEngine;
  readonly models: TerminalModels;
  readonly threads: TerminalThreads;
  /** Read at each use. */
  readonly search: TerminalSearch;
  readonly logger: NamedLogger;
  readonly onMessage?: (chatId: string, kind: string) => void;
  /** Telegram refuses the bot for good: its token was revoked, or another program polls with it. */
  readonly onFailure?: (error: Error) => void;
  /** The network is lost, or back again. */
  readonly onReachable?: (isReachable: boolean) => void;
}

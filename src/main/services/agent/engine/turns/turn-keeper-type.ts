import type { MessagePosition } from "../../memory/history/message-position.ts";
import type { AgentMessage } from "../../memory/messages/agent-message.ts";
import type { RunResult } from "../steps/run-result.ts";

/** A question and whoever answers it. */
export interface ChatTurn extends Pick<AgentMessage, "attachments"> {
  /** Names the answer. Another attempt at it has the same. */
  readonly executionId: string;
  readonly agentId: string;
  readonly threadId: string;
  readonly vaultId: string;
  readonly prompt: string;
}

/** Keeps what is asked and answered in conversations. Nothing here fails: what can't be written is logged. */
export interface ChatTurnKeeper {
  /** Whether the question has its finished answer already. What an interrupted run has left is none. */
  hasAnswer(executionId: string): Promise<boolean>;
  /**
   * Writes the question as soon as its run starts, so that no failure loses it. Another attempt finds it where the first
   * one has put it. Gives its place in the conversation, or nothing if it could not be written.
   */
  persistQuestion(turn: ChatTurn): Promise<MessagePosition | undefined>;
  /** Writes what became of the run, also of one that was stopped or failed in the middle. */
  persistChatResult(
    executionId: string,
    agentId: string,
    threadId: string,
    vaultId: string,
    prompt: string,
    result: RunResult,
  ): Promise<void>;
}

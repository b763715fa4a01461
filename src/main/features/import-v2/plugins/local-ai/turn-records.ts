import type { TurnPartType, TurnRole } from "../ai-conversations/conversation-vocabulary.ts";

/** A conversation as its log tells it, whatever program wrote the log. */
export interface LocalAiConversation {
  readonly pluginId: string;
  /** Of the log, below the assistant's home, with forward slashes. */
  readonly sourceRelativePath: string;
  /** Its own, or one made of the log's path. */
  readonly sourceConversationId: string;
  readonly title: string | null;
  readonly createdAt: Date;
  readonly updatedAt: Date;
  readonly turnCount?: number;
  readonly turns?: readonly LocalAiTurn[];
  /** Another log of the same name already tells a conversation with this id, such as one in a copied folder. */
  readonly isCopy?: boolean;
}

export interface LocalAiTurn {
  /** Occurs once in its log. */
  readonly sourceTurnId: string;
  readonly role: TurnRole;
  /** The epoch where the log tells none. */
  readonly timestamp: Date;
  /** What the log calls the record. */
  readonly sourceEventKind: string;
  readonly model?: string;
  readonly toolName?: string;
  readonly lineNumber: number;
  readonly parts: readonly LocalAiTurnPart[];
  /** It waited to be read. Only the end of the log shows whether it stands there again, where it was. */
  readonly isQueued?: boolean;
  readonly metadata?: Readonly<Record<string, unknown>>;
}

export interface LocalAiTurnPart {
  readonly type: TurnPartType;
  readonly text?: string;
  readonly title?: string;
  readonly toolName?: string;
  /** That of the log, such as the id of a tool's call. */
  readonly sourcePartId?: string;
  /** Of what a tool gave back. */
  readonly isError?: boolean;
}

/** Something that the assistant was told to remember of a vault. */
export interface RememberedFact {
  readonly id: string;
  /** "preference" for what is about the user, "project" for what is about a project. */
  readonly category: string;
  readonly content: string;
  /** As ISO 8601. */
  readonly createdAt: string;
}

/** The conversations with an agent in all vaults. */
export interface ReplacedConversations {
  readonly count: number;
  /** The latest of them. */
  readonly latest: readonly {
    readonly id: string;
    readonly title: string;
    readonly vaultName: string | null;
  }[];
}

/** A copy of all conversations with an agent. */
export interface ConversationCopy {
  readonly id: string;
  readonly agentId: string;
  readonly name: string;
  /** Milliseconds since the epoch. */
  readonly createdAt: number;
  readonly threadCount: number;
}

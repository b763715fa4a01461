export type AgentJobStatus = "pending" | "running" | "paused" | "completed" | "failed" | "cancelled";

type Details = Readonly<Record<string, unknown>>;

/** One run of the assistant, from its wish to its end. Its times are milliseconds since the epoch. */
export interface AgentJob {
  /** Names the run as well. */
  readonly id: string;
  readonly type: "chat" | "workflow";
  readonly source: string;
  readonly status: AgentJobStatus;
  /** The highest runs first. */
  readonly priority: number;
  readonly input: Details;
  readonly output?: unknown;
  readonly error?: Details;
  readonly metadata?: Details;
  readonly tags?: readonly string[];
  /** How many of its failures were followed by another attempt. */
  readonly retryCount: number;
  readonly maxRetries: number;
  readonly createdAt: number;
  readonly updatedAt: number;
  readonly startedAt?: number;
  readonly completedAt?: number;
}

export type NewAgentJob = Pick<AgentJob, "type" | "source" | "input" | "metadata" | "tags"> &
  Partial<Pick<AgentJob, "id" | "priority" | "maxRetries">>;

/** Only what it names is written; null empties a field. */
export type AgentJobPatch = {
  readonly [Field in keyof AgentJob]?: AgentJob[Field] | null;
};

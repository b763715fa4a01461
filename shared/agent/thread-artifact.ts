import { z } from "zod";

const DetailsSchema = z.record(z.string(), z.unknown());

const ThreadArtifactActionSchema = z.object({
  id: z.string(),
  kind: z.string(),
  label: z.string(),
  variant: z.enum(["primary", "ghost"]).optional(),
  disabled: z.literal(true).optional(),
  /** Comes back when the action is taken. */
  payload: DetailsSchema,
});

export const ThreadArtifactSchema = z.object({
  id: z.string(),
  threadId: z.string(),
  kind: z.enum(["command", "tool_call", "error", "hitl", "usage", "reasoning", "citation", "warning"]),
  severity: z.enum(["info", "success", "warning", "error", "critical"]),
  status: z.string(),
  title: z.string(),
  summary: z.string().nullable(),
  /** ISO-8601 text, as the next. */
  occurredAt: z.string(),
  updatedAt: z.string().optional(),
  /** Where it stands among the messages. */
  anchor: z.object({
    type: z.enum(["thread", "execution"]),
    position: z.enum(["after", "execution-before-assistant", "execution-after-assistant"]),
    executionId: z.string().nullable().optional(),
  }),
  source: z.object({
    kind: z.enum([
      "command_artifact",
      "tool_call",
      "job",
      "hitl_request",
      "usage_record",
      "reasoning_trace",
      "citation",
      "eventstore",
    ]),
    id: z.string(),
    jobId: z.string().nullable().optional(),
    executionId: z.string().nullable().optional(),
    invocationId: z.string().nullable().optional(),
    runId: z.string().nullable().optional(),
    /** Under which the run's activities are found. */
    activityRef: z.string().nullable().optional(),
  }),
  actions: z.array(ThreadArtifactActionSchema),
  details: DetailsSchema,
  display: z.object({
    priority: z.enum(["high", "normal", "low"]),
    defaultExpanded: z.boolean(),
    dismissible: z.literal(true).optional(),
  }),
});

/** What a conversation's runs left behind, as it is shown beside the messages. */
export type ThreadArtifact = Readonly<z.infer<typeof ThreadArtifactSchema>>;
export type ThreadArtifactAction = Readonly<z.infer<typeof ThreadArtifactActionSchema>>;

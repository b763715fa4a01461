import { z } from "zod";
import { ACTION_SURFACES } from "../../../../shared/actions/action-capabilities.ts";
import { POLICY_GATES, type PolicyTrace } from "../action-registry/action-result.ts";
import { isPlainJsonValue } from "./is-plain-json-value.ts";

export const RECEIPT_ACTOR_TYPES = ["user", "agent", "plugin", "app", "system"] as const;
export type ReceiptActorType = (typeof RECEIPT_ACTOR_TYPES)[number];

const EpochMs = z.int();
const PlainJson = z.custom<unknown>((value) => isPlainJsonValue(value), "must be a plain JSON value");
const Resolution = {
  resolvedAs: z.enum(["approved", "rejected", "timed-out"]),
  userReasoning: z.string().optional(),
  elapsedMs: z.number().optional(),
};

/** What one invocation of an action did, for whom, and who allowed it. */
export const InvocationReceiptSchema = z.object({
  invocationId: z.string(),
  /** The run, or the invocation itself where it belongs to none. */
  runExecutionId: z.string(),
  actionId: z.string(),
  actorId: z.string(),
  actorType: z.enum(RECEIPT_ACTOR_TYPES),
  /** What a program outside calls itself. It acts in the user's name. */
  callerName: z.string().optional(),
  surface: z.enum(ACTION_SURFACES),
  vaultId: z.string().nullable(),
  startedAt: EpochMs,
  completedAt: EpochMs,
  durationMs: z.int(),
  inputs: PlainJson.optional(),
  outputs: PlainJson.optional(),
  costUsd: z.number(),
  commitStatus: z.enum(["committed", "rolled_back"]),
  gate: z.enum(POLICY_GATES).optional(),
  errorType: z.string().optional(),
  policyDecisions: PlainJson.optional(),
  hitlOutcome: z.object(Resolution).optional(),
  costPreviewOutcome: z
    .object({ ...Resolution, estimatedUsd: z.number().optional(), thresholdUsd: z.number().optional() })
    .optional(),
  policyTrace: z.custom<PolicyTrace>((value) => isPlainJsonValue(value)).optional(),
  byteCount: z.int().optional(),
  /** The beginning of a SHA-256 digest. */
  contentHashPrefix: z
    .string()
    .regex(/^[0-9a-f]{8,16}$/i)
    .optional(),
  targetPath: z.string().optional(),
  staleContent: z.boolean().optional(),
});

export type InvocationReceipt = Readonly<z.infer<typeof InvocationReceiptSchema>>;

/** What actions tell that hand out stored files. */
export type ReceiptAuditFields = Pick<
  InvocationReceipt,
  "byteCount" | "contentHashPrefix" | "targetPath" | "staleContent"
>;

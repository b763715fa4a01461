import { z } from "zod";

/** Among a user's preferences: who writes the texts that are derived from others. */
export const ENGINE_PREFERENCE_KEY = "augmentation-engine";

/** More are not read at once. */
export const MOST_ENTRIES_AT_ONCE = 50;

/** Chosen entries of the open vault, before anything is done with them. */
export const TextPlanRequestSchema = z.object({
  actionId: z.string(),
  blockIds: z.array(z.int()).min(1).max(MOST_ENTRIES_AT_ONCE).readonly(),
});
export type TextPlanRequest = z.infer<typeof TextPlanRequestSchema>;

export const TextPlanSchema = z.object({
  blockIds: z.array(z.int()).readonly(),
  /** How each of them begins. */
  titles: z.array(z.string()).readonly(),
  /** Of these, for how many there is no room. */
  leftOutCount: z.int(),
  /** How much is read of the others. */
  chars: z.int(),
  /** Of some entries, only the beginning is read. */
  isShortened: z.boolean(),
  writer: z.discriminatedUnion("kind", [
    z.object({
      kind: z.literal("local"),
      isReady: z.boolean(),
      /** While none is ready: the file that answers in conversations, where it can write these texts, too. */
      chatModelPath: z.string().optional(),
    }),
    z.object({
      kind: z.literal("remote"),
      providerKind: z.string(),
      modelId: z.string(),
      costUsd: z.number(),
      /** Whether the user has agreed to that before. */
      isAllowed: z.boolean(),
    }),
  ]),
});
export type TextPlan = z.infer<typeof TextPlanSchema>;

export const KeptTextsRequestSchema = z.object({ jobId: z.string() });
export type KeptTextsRequest = z.infer<typeof KeptTextsRequestSchema>;

/** What has come of texts that are written in the background. */
export const KeptTextsSchema = z.object({
  state: z.enum(["working", "done", "failed"]),
  texts: z.array(z.object({ sourceBlockId: z.int(), content: z.string() })).readonly(),
  /** Why there are no others, entry by entry. */
  reasons: z.array(z.string()).readonly(),
});
export type KeptTexts = z.infer<typeof KeptTextsSchema>;

/** Texts of the open vault that are or were written in the background, whoever has asked for them. The latest first. */
export const TextJobsSchema = z.object({
  jobs: z
    .array(
      z.object({
        jobId: z.string(),
        task: z.enum(["summarize", "translate"]),
        /** "interrupted": the application was closed meanwhile. */
        state: z.enum(["working", "stopping", "completed", "failed", "cancelled", "interrupted"]),
        /** How many entries have had their turn. */
        completed: z.int(),
        total: z.int(),
        /** How many texts are in the vault. */
        kept: z.int(),
        startedAt: z.int(),
        endedAt: z.int().optional(),
        /** Why it has failed. */
        reason: z.string().optional(),
      }),
    )
    .readonly(),
});
export type TextJobs = z.infer<typeof TextJobsSchema>;
export type TextJob = TextJobs["jobs"][number];

/** What the user lets a service read in the open vault. */
export const EgressConsentsSchema = z.object({
  consents: z
    .array(
      z.object({ actionId: z.string(), providerKind: z.string(), modelId: z.string(), grantedAt: z.int() }),
    )
    .readonly(),
});
export type EgressConsents = z.infer<typeof EgressConsentsSchema>;

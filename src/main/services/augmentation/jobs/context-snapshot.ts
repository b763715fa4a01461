/*
 * Turns the JSON that a job keeps about its requester into a checked snapshot, and decides from
 * the actor in it whether the job may go on after a restart. Recovery and the search for resumable
 * jobs both pass through these two functions, so they apply the same rules.
 */
import { z } from "zod";
import { messageOf } from "../../../libs/message-of.ts";
import type { AugmentationJob } from "./augmentation-job.ts";

/** Who asked for a job. What else writers keep in it stays. */
const AugmentationContextSnapshotSchema = z.looseObject({
  actorType: z.enum(["user", "agent", "app", "plugin"]),
  actorId: z.string(),
  vaultId: z.string(),
});
export type AugmentationContextSnapshot = z.infer<typeof AugmentationContextSnapshotSchema>;

export type ParsedSnapshot =
  | { readonly ok: true; readonly snapshot: AugmentationContextSnapshot }
  | { readonly ok: false; readonly error: string };

export interface RecoveryOptions {
  readonly allowGraphProjectionResume?: boolean;
}

/**
 * Doesn't throw on bad text: broken JSON and a wrong shape both come back as `ok: false` with a
 * message for the log.
 */
export function parseContextSnapshot(text: string): ParsedSnapshot {
  let value: unknown;
  try {
    value = JSON.parse(text);
  } catch (error) {
    return { ok: false, error: `snapshot parse failed: ${messageOf(error)}` };
  }
  const { success, data, error } = AugmentationContextSnapshotSchema.safeParse(value);
  return success
    ? { ok: true, snapshot: data }
    : { ok: false, error: `snapshot validation failed: ${z.prettifyError(error)}` };
}

/** Why a job doesn't go on after the process has ended, if it doesn't. */
export function checkActorResume(
  { augmentationType }: Pick<AugmentationJob, "augmentationType">,
  { actorType }: Pick<AugmentationContextSnapshot, "actorType">,
  { allowGraphProjectionResume = false }: RecoveryOptions = {},
): string | undefined {
  if (actorType === "user" || actorType === "agent") return undefined;
  // Plugins are refused before the option is looked at, so it can't let them through. Only "app"
  // gets past this line, and only with a projection.
  if (actorType === "plugin" || augmentationType !== "graph_projection") return "actor resume not supported";
  return allowGraphProjectionResume ? undefined : "graph projection recovery disabled";
}

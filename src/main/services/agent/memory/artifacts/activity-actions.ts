import type { ThreadArtifactAction } from "../../../../../../shared/agent/thread-artifact.ts";

/** Leads from an artifact to all that its run did. */
export function activityActions(activityRef: string | null): ThreadArtifactAction[] {
  if (!activityRef) return [];
  const control = { kind: "open_activity", label: "Open activity", variant: "ghost" } as const;
  return [{ id: `${activityRef}:activity`, ...control, payload: { activityRef } }];
}

import { z } from "zod";

/** What the user has before them, for the assistant to know. */
export const AppStateSnapshotSchema = z.object({
  scope: z.string(),
  routeName: z.string().optional(),
  selectedBlockIds: z.array(z.string()),
  activeThreadId: z.string().optional(),
  filterSummary: z.string().optional(),
});

export type AppStateSnapshot = z.infer<typeof AppStateSnapshotSchema>;

export const APP_STATE_SNAPSHOT_EVENT = "agent:app-state-snapshot";

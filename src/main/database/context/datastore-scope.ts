import type { Immutable } from "immer";
import { z } from "zod";

/** Narrows an actor to some datastores. An empty list means none at all; no scope means no restriction. */
export const DatastoreScopeSchema = z.object({
  source: z.enum(["project", "request"]),
  vaultId: z.string(),
  projectId: z.string().optional(),
  threadId: z.string().optional(),
  /** The datastores' row keys, written as decimal strings. */
  datastoreIds: z.array(z.string()),
  /** The project's saved searches whose finds may be read besides, wherever they are. */
  searchRuleIds: z.array(z.string()).optional(),
  lockSource: z.enum(["thread-lock-and-project-live", "project-live", "thread-lock", "request"]),
});

export type DatastoreScope = Immutable<z.infer<typeof DatastoreScopeSchema>>;

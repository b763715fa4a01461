import type { Immutable } from "immer";
import { z } from "zod";
import type { ThreadMetadata } from "../threads/agent-thread.ts";
import type { ScopeParams } from "./scope-params.ts";

const IdsSchema = z.array(z.string()).nullable();

const ThreadScopeLockSchema = z.object({
  /** Row keys, written as decimal texts and sorted, as in the other lists. */
  datastoreIds: IdsSchema,
  datasourceIds: IdsSchema,
  tagIds: IdsSchema,
  projectId: z.string().nullable(),
  /** Rules of the project that the conversation follows. Locks of earlier versions name none: they follow its searches. */
  ruleIds: z.array(z.string()).optional(),
  timeRange: z.object({ start: z.number().optional(), end: z.number().optional() }).nullable(),
  createdAt: z.string(),
  /** When it last became narrower. */
  updatedAt: z.string(),
});

/** What a conversation may read from now on, at most. Null stands for no restriction. */
export type ThreadScopeLock = Immutable<z.infer<typeof ThreadScopeLockSchema>>;

/** Fails for a lock that can't be read: nobody could tell what it allows. */
export function readScopeLock({ scopeLock }: ThreadMetadata): ThreadScopeLock | null {
  return scopeLock ? ThreadScopeLockSchema.parse(scopeLock) : null;
}

/** The template says which of a block's times counts. */
export function copyLockToScopeParams(lock: ThreadScopeLock, template: ScopeParams = {}): ScopeParams {
  const { datastoreIds, datasourceIds, tagIds, projectId, timeRange } = lock;
  return {
    ...(datastoreIds && { datastoreIds: [...datastoreIds] }),
    ...(datasourceIds && { datasourceIds: [...datasourceIds] }),
    ...(tagIds && { tagIds: [...tagIds] }),
    ...(projectId && { projectId }),
    ...(timeRange && { timeRange: { ...timeRange, field: template.timeRange?.field ?? "ctime" } }),
  };
}

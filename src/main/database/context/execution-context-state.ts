/*
 * Defines with zod what a valid execution context looks like and derives the TypeScript types from
 * that one schema. A new field or enum value is therefore added in the schema, and the types
 * follow. The inferred type is made deeply readonly, so code that wants another state has to build
 * a new one. The schema checks shapes and ranges field by field and does not compare fields with
 * each other.
 */
import type { Immutable } from "immer";
import { z } from "zod";
import { AutonomyMemorySchema } from "./autonomy-memory.ts";
import { DatastoreScopeSchema } from "./datastore-scope.ts";

/** A cost above it is previewed before an action runs. */
export const DEFAULT_COST_PREVIEW_THRESHOLD_USD = 0.1;

const Strings = z.array(z.string());
/**
 * A plain number; where zero and negative times must be refused, the field adds `.positive()`
 * itself.
 */
const EpochMs = z.number();
/**
 * Whole numbers from 1 upwards, so a file quota of 0 is invalid and "nothing allowed" has to be
 * said through empty permission lists.
 */
const Quota = z.int().positive();
/**
 * Unlike the file quotas these may be 0, which is how a context without any model calls is
 * written.
 */
const ModelQuota = z.int().nonnegative();

const VaultRecordSchema = z.object({
  id: z.string(),
  name: z.string(),
  /** Absolute path of the vault's data folder. */
  path: z.string(),
  ownerId: z.string().optional(),
  createdAt: EpochMs.optional(),
  updatedAt: EpochMs.optional(),
});

/**
 * The `agent`, `plugin` and `app` parts are optional whatever `type` says, so readers must expect
 * them to be undefined. Likewise `activeVaultId` may name a vault that is not in `vaults` and
 * still pass.
 */
export const ExecutionContextStateSchema = z.object({
  id: z.string().nonempty(),
  type: z.enum(["user", "agent", "plugin", "app"]),
  actorId: z.string().nonempty(),
  tier: z.enum(["free", "pro"]).optional(),
  autonomyMemory: AutonomyMemorySchema.optional(),
  userConfig: z.object({ costPreviewThresholdUsd: z.number() }),
  environment: z.object({
    vaults: z.array(VaultRecordSchema),
    activeVaultId: z.string().optional(),
    appDataPath: z.string(),
    workingDirectory: z.string(),
    env: z.record(z.string(), z.string()).optional(),
  }),
  capabilities: z.object({
    filesystem: z.object({
      permissions: z.object({ readable: Strings, writable: Strings, deletable: Strings }),
      quotas: z.object({ maxFileSize: Quota, maxTotalSize: Quota, maxOperationsPerMinute: Quota }),
    }),
    llm: z.object({
      providers: Strings,
      quotas: z.object({
        maxCallsPerDay: ModelQuota,
        maxTokensPerCall: ModelQuota,
        maxConcurrentCalls: ModelQuota,
      }),
    }),
    commands: z.object({ allowedCommands: Strings }),
    network: z.object({ allowedDomains: Strings }),
    data: z.object({
      allowedVaults: Strings,
      canCreateVaults: z.boolean(),
      canDeleteVaults: z.boolean(),
      datastoreScope: DatastoreScopeSchema.optional(),
    }),
  }),
  runtime: z.object({
    sessionId: z.string(),
    sessionStarted: EpochMs.positive(),
    lastActivity: EpochMs.positive(),
    openFiles: Strings,
    activeProcesses: Strings,
  }),
  agent: z
    .object({
      name: z.string(),
      trustLevel: z.enum(["trusted", "sandboxed", "restricted"]),
      parentUserId: z.string(),
      createdAt: EpochMs,
      lastActiveAt: EpochMs,
    })
    .optional(),
  plugin: z
    .object({
      name: z.string(),
      version: z.string(),
      allowedPaths: Strings,
      createdAt: EpochMs,
      lastActiveAt: EpochMs,
    })
    .optional(),
  app: z
    .object({
      version: z.string(),
      environment: z.enum(["production", "development", "test"]),
      startedAt: EpochMs,
    })
    .optional(),
});

/** Who is acting and what that actor may touch: plain data that is replaced whole, never changed in place. */
export type ExecutionContextState = Immutable<z.infer<typeof ExecutionContextStateSchema>>;
export type ActorType = ExecutionContextState["type"];
/**
 * The tier is optional in the state; NonNullable takes the undefined away and leaves "free" and
 * "pro".
 */
export type ActionTier = NonNullable<ExecutionContextState["tier"]>;
export type AgentTrustLevel = NonNullable<ExecutionContextState["agent"]>["trustLevel"];
/**
 * Indexing with `number` gives the type of one element of the list.
 */
export type VaultRecord = ExecutionContextState["environment"]["vaults"][number];

/*
 * Builds the definitions of five maintenance actions from the handlers that do the work. Each
 * entry pairs its own texts, time limit and output schema with one handler; define then adds the
 * settings they share and turns the handler into execute. Nothing runs while the list is built.
 * Four of the actions ask for approval and bring the text for it, while the verification of chains
 * goes without.
 */
import type { ZodType } from "zod";
import type { ApprovalText } from "../../../../../shared/actions/approval-payload.ts";
import type { ActionDefinition } from "../../action-registry/action-definition.ts";
import {
  type CompactVectorsOutput,
  CompactVectorsOutputSchema,
  type MaintenanceInput,
  MaintenanceInputSchema,
  type OptimizeStorageOutput,
  OptimizeStorageOutputSchema,
  type ReclaimSqliteOutput,
  ReclaimSqliteOutputSchema,
  type ReconcileStorageOutput,
  ReconcileStorageOutputSchema,
  type VerifyDatastoreChainsOutput,
  VerifyDatastoreChainsOutputSchema,
} from "./maintenance-records.ts";

/**
 * The signal is optional, so a pass can also be run without anything that could abort it.
 */
type Pass<Output> = (input: MaintenanceInput, signal?: AbortSignal) => Promise<Output>;

/**
 * One handler for each action. The output types guard against mix-ups: handing compactVectors to
 * the action that reclaims SQLite space doesn't compile, since its answer has no reclaimed field.
 */
export interface MaintenanceHandlers {
  readonly reconcileStorage: Pass<ReconcileStorageOutput>;
  readonly compactVectors: Pass<CompactVectorsOutput>;
  readonly reclaimSqliteSpace: Pass<ReclaimSqliteOutput>;
  readonly optimizeStorage: Pass<OptimizeStorageOutput>;
  readonly verifyDatastoreChains: Pass<VerifyDatastoreChainsOutput>;
}

/**
 * What an entry has to say for itself. Settings that are the same for all of them are left out
 * here and filled in by define.
 */
type MaintenanceAction<Output> = Pick<
  ActionDefinition<MaintenanceInput, Output>,
  "id" | "name" | "description" | "sideEffectClass" | "requiresApproval" | "hitl" | "timeoutMs" | "tags"
> & {
  readonly outputSchema: ZodType<Output>;
  readonly approval?: ApprovalText;
  /**
   * NoInfer leaves the schema alone to determine Output. A handler with another result is then an
   * error at this property, instead of having a say in what Output becomes.
   */
  readonly pass: Pass<NoInfer<Output>>;
};

/**
 * The time limits are multiples of this: 5 minutes are 300,000 ms, and the full rebuild of the
 * database gets 1,800,000 ms.
 */
const MINUTE_MS = 60_000;

/**
 * Entries spread this first, so a field they state themselves replaces it as a whole. That is why
 * the full rebuild repeats the agent rule when it adds one for plugins: hitl objects aren't
 * merged. The const assertion keeps the literal types, which would otherwise widen to string and
 * boolean.
 */
const DESTRUCTIVE = {
  sideEffectClass: "destructive",
  requiresApproval: true,
  hitl: { agent: "required" },
} as const;

/** What keeps the storage of the active vault in order. Schedules and the user start it, agents do not. */
export function buildMaintenanceActions(handlers: MaintenanceHandlers): ActionDefinition[] {
  return [
    define({
      ...DESTRUCTIVE,
      id: "maintenance.reconcileStorage",
      name: "Reconcile Storage",
      description: "Remove what deleted datastores have left in the active vault's storage",
      timeoutMs: 5 * MINUTE_MS,
      tags: ["maintenance", "storage", "reconciler", "destructive"],
      outputSchema: ReconcileStorageOutputSchema,
      approval: {
        action: "Reconcile storage",
        summary: "Reclaim orphaned datastore directories and close stale delete operations.",
        description:
          "Runs the idle-time storage reconciler over the active vault. It can delete on-disk datastore directories that no longer have a database row.",
        impact:
          "Orphaned datastore directories (no matching row, dormant past the age gate) and orphaned vector-index rows (datastoreId with no datastore row) are permanently removed.",
      },
      pass: handlers.reconcileStorage,
    }),
    define({
      ...DESTRUCTIVE,
      id: "maintenance.compactVectors",
      name: "Compact Vectors",
      description: "Give back the space of vectors that were deleted from the active vault",
      timeoutMs: 10 * MINUTE_MS,
      tags: ["maintenance", "storage", "compaction", "vector", "destructive"],
      outputSchema: CompactVectorsOutputSchema,
      approval: {
        action: "Compact vectors",
        summary: "Merge vector fragments and prune old versions to reclaim disk.",
        description:
          "Runs deferred LanceDB compaction over the active vault when enough vectors have been deleted since the last pass.",
        impact: "Old vector-table versions are permanently removed; queryable data is preserved.",
      },
      pass: handlers.compactVectors,
    }),
    define({
      ...DESTRUCTIVE,
      id: "maintenance.reclaimSqliteSpace",
      name: "Reclaim SQLite Space",
      description: "Give back some of the free space in the active vault's database",
      timeoutMs: 5 * MINUTE_MS,
      tags: ["maintenance", "storage", "sqlite", "vacuum"],
      outputSchema: ReclaimSqliteOutputSchema,
      approval: {
        action: "Reclaim SQLite space",
        summary: "Return freed database pages to the filesystem.",
        description: "Runs an incremental vacuum over the active vault during idle maintenance.",
        impact: "Reclaims freelist pages; no user-visible data is changed.",
      },
      pass: handlers.reclaimSqliteSpace,
    }),
    define({
      ...DESTRUCTIVE,
      id: "maintenance.optimizeStorage",
      name: "Optimize Storage",
      description: "Rebuild the active vault's database, so that it takes no more space than it needs",
      hitl: { agent: "required", plugin: "required" },
      timeoutMs: 30 * MINUTE_MS,
      tags: ["maintenance", "storage", "sqlite", "vacuum", "destructive"],
      outputSchema: OptimizeStorageOutputSchema,
      approval: {
        action: "Optimize storage",
        summary: "Rebuild the vault database to reclaim disk space.",
        description:
          "Runs a full VACUUM on the active vault. The database is briefly unavailable while it is rebuilt, and ~2× its current size in free disk is required.",
        impact: "Reclaims all freed space and enables incremental auto-vacuum; queryable data is preserved.",
      },
      pass: handlers.optimizeStorage,
    }),
    define({
      id: "maintenance.verifyDatastoreChains",
      name: "Verify Datastore Chains",
      description: "Prove that the earlier states of the active vault's datastores can be rebuilt",
      sideEffectClass: "write",
      requiresApproval: false,
      timeoutMs: 10 * MINUTE_MS,
      tags: ["maintenance", "storage", "verification", "chain"],
      outputSchema: VerifyDatastoreChainsOutputSchema,
      pass: handlers.verifyDatastoreChains,
    }),
  ];
}

/**
 * Takes approval and pass out of the entry, because an action carries them in another form: as
 * buildApprovalPayload and execute. The shared settings are written after the spread, so they win
 * over anything of the same name in the entry.
 */
function define<Output>({ approval, pass, ...definition }: MaintenanceAction<Output>): ActionDefinition {
  // Typed with the real Output at first, so the compiler still compares execute with the output
  // schema.
  const action: ActionDefinition<MaintenanceInput, Output> = {
    ...definition,
    domain: "maintenance",
    inputSchema: MaintenanceInputSchema,
    vaultScoped: false,
    idempotent: true,
    longRunning: true,
    agentExposable: false,
    surfaces: ["in-app"],
    tier: ["free"],
    trustLevel: "trusted",
    concurrencyPolicy: "exclusive",
    // Of the execution context, a pass gets the abort signal alone. The approval text is fixed and
    // doesn't depend on the input. Without one, the next line spreads undefined, which adds no
    // property at all.
    execute: (input, { abortSignal }) => pass(input, abortSignal),
    ...(approval && { buildApprovalPayload: () => approval }),
  };
  // Drops the concrete input and output types, so that actions with different answers fit into one
  // list. From here on the compiler no longer ties execute to its schemas; they travel along as
  // values.
  return action as ActionDefinition;
}

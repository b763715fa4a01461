/*
 * Works out what an import would change in its datastore and decides whether it may go on.
 * `execute` runs the schema gate and the region check first, then lets the injected strategy fill
 * `diff_result`, and last measures the planned deletions against the previous state. Both guards
 * refuse by throwing an `ImportError`, so no `diff` metadata is provided after a refusal. A
 * reparse run leaves this path at once and takes its metadata from `executeReparseMode`.
 */
import type { WorkerDbClient } from "../../../database/worker/worker-db-client.ts";
import { ImportError, ImportErrorCode } from "../framework/import-error.ts";
import type { PipelineContext } from "../framework/pipeline-context.ts";
import type { SourceSchemaDetection } from "../framework/source-schema-detection.ts";
import type { ContextPipelineStage } from "./context-pipeline-stage.ts";
import { countReplacedTexts } from "./count-replaced-texts.ts";
import type { DiffStrategy } from "./diff-strategy.ts";
import { GuidDiffStrategy } from "./guid-diff-strategy.ts";
import { evaluateMassDeletionGuard } from "./mass-deletion-guard.ts";
import { countRemovedEntries } from "./noticeable-changes.ts";
import { enforceProjectDatastoreRegionScope } from "./project-region-contract.ts";
import { executeReparseMode } from "./reparse-diff.ts";
import { evaluateSourceSchemaUpdateGate } from "./source-schema-update-gate.ts";

interface TransformedSource {
  readonly datasourceName?: string;
  readonly pluginMetadata?: { readonly sourceSchema?: SourceSchemaDetection };
}

/** Compares the blocks of an import with those of its datastore, and refuses updates that would damage it. */
export class DiffStage implements ContextPipelineStage {
  readonly name = "diff";
  readonly requiresTables = ["new_state"];
  readonly providesTable = "diff_result";
  readonly requiresMetadata = ["transformation"];
  readonly providesMetadata = "diff";

  readonly #dbClient: WorkerDbClient;
  readonly #strategy: DiffStrategy;

  constructor(dbClient: WorkerDbClient, strategy: DiffStrategy = new GuidDiffStrategy()) {
    this.#dbClient = dbClient;
    this.#strategy = strategy;
  }

  async execute(context: PipelineContext): Promise<void> {
    const { logger, refs } = context;
    const { datastoreId, regionScope } = refs;
    if (refs.isReparseMode) {
      context.provide(this.providesMetadata, await executeReparseMode(context, this.#dbClient));
      return;
    }
    // Needs nothing but the transformation's metadata, so an incompatible source is refused before
    // any blocks are compared.
    this.enforceSourceSchemaUpdateGate(context);
    if (datastoreId !== undefined) {
      await enforceProjectDatastoreRegionScope(context, this.#dbClient, datastoreId, regionScope);
    }

    const strategy = this.#strategy.name;
    const isUpdate = datastoreId !== undefined;
    logger.info("Starting diff calculation", { strategy, isUpdate, regionScoped: regionScope !== undefined });
    const diff = await this.#strategy.execute(context, datastoreId, this.#dbClient, regionScope);
    logger.info("Diff calculation complete", { strategy, ...diff.stats });

    // A new datastore has no earlier blocks to lose, and an import bound to a region isn't
    // measured here. The check has to follow the strategy, whose `stats.deleted` it judges, and
    // come before `provide`.
    if (!diff.isNewDatastore && !regionScope) this.enforceMassDeletionGuard(context, diff.stats.deleted);
    context.provide(this.providesMetadata, diff);
  }

  /**
   * Has three outcomes: "pass" returns silently, "refuse" logs and throws, and what remains leaves
   * a warning on the import and lets it go on.
   */
  enforceSourceSchemaUpdateGate(context: PipelineContext): void {
    const source = context.getStageMetadata<TransformedSource>("transformation");
    const verdict = evaluateSourceSchemaUpdateGate({
      eventType: context.refs.eventType,
      sourceSchema: source?.pluginMetadata?.sourceSchema,
      pluginName: source?.datasourceName ?? "Source",
    });
    if (verdict.action === "pass") return;
    const { action, reason, details } = verdict;
    if (action === "refuse") {
      context.logger.error(
        "Source-schema update gate tripped — aborting update import before diff",
        undefined,
        details,
      );
      throw new ImportError(ImportErrorCode.SCHEMA_INCOMPATIBLE_UPDATE_BLOCKED, reason, details);
    }
    context.logger.warn("Proceeding despite incompatible source schema (non-update import)", details);
    context.pushWarning({ stage: this.name, code: "schema-incompatible-source", message: reason, details });
  }

  enforceMassDeletionGuard(context: PipelineContext, blocksDeleted: number): void {
    const { count = 0 } =
      context.tempDb.get<{ count: number }>("SELECT COUNT(*) AS count FROM previous_state") ?? {};
    // A first look with the raw number. The replaced texts are counted only if this would block.
    if (!evaluateMassDeletionGuard({ plannedDeletions: blocksDeleted, previousCount: count }).blocked) return;
    // Replaced texts don't count as lost: of 60 deleted blocks with 20 replaced texts, 40 are
    // judged in the second look.
    const plannedDeletions = blocksDeleted - countReplacedTexts(context);
    const details = { plannedDeletions, previousCount: count };
    const verdict = evaluateMassDeletionGuard(details);
    if (!verdict.blocked) return;
    const { confirmedDeletions = 0 } = context.input;
    // The user confirms a number, not the import as a whole: after a confirmation of 40, 40
    // deletions pass and 41 are refused. Without a confirmation the number is 0.
    if (plannedDeletions <= confirmedDeletions) {
      context.logger.warn("Mass deletion confirmed by the user", { ...details, confirmedDeletions });
      return;
    }
    context.logger.error(
      "Mass-deletion guard tripped — aborting update import before persistence",
      undefined,
      details,
    );
    const entries = countRemovedEntries(context);
    throw new ImportError(ImportErrorCode.MASS_DELETION_BLOCKED, verdict.reason, { ...details, entries });
  }
}

/*
 * Grades imports after they have completed and answers questions about the grades. Completed
 * imports arrive over the event bus, wait for their turn in onImportCompleted and run through the
 * pipeline; the result is stored before the window is told. Sources that a rebuild has left
 * without a grade take the same way, set off by the rebuild or by the first question that finds no
 * result. Two abort signals cut work short: one for the shutdown, one for the closing of the vault
 * concerned.
 */
import { dirname } from "node:path";
import { z } from "zod";
import {
  FidelityEventType,
  FidelityIpcChannel,
  OperationEventType,
} from "../../../../shared/channels/fidelity.ts";
import { ImportV2EventType } from "../../../../shared/channels/import.ts";
import { VaultEventType } from "../../../../shared/channels/vault.ts";
import type {
  FidelityResultsAnswer,
  FidelityResultsQuery,
} from "../../../../shared/fidelity/fidelity-results-query.ts";
import { ImportCompletedSchema } from "../../../../shared/imports/import-events.ts";
import type { CentralEventBus } from "../../core/event-bus/central-event-bus.ts";
import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";
import { AsyncSemaphore } from "../../core/workers/async-semaphore.ts";
import { openUserVault, type VaultDoors } from "../../database/vault/open-user-vault.ts";
import { toVaultId } from "../../database/vault-names.ts";
import { buildArtifactsReadyNotice } from "../../features/import-v2/actions/build-artifacts-ready-notice.ts";
import { SubSystemBaseClass } from "../../interfaces/SubSystem/base/subsystem-base-class.ts";
import { messageOf } from "../../libs/message-of.ts";
import type { DatastoreAccess } from "../reading-scope/may-know-datastore.ts";
import { analyseImport } from "./analyse-import.ts";
import { createFidelityActions } from "./create-fidelity-actions.ts";
import { fidelityChannelConfig } from "./fidelity-channel-config.ts";
import type { FidelityPipelineOutcome } from "./pipeline/fidelity-pipeline-outcome.ts";
import { type DatastoreOrigin, FidelityResults } from "./results/fidelity-results.ts";
import { whileDatabaseStays } from "./while-database-stays.ts";

/**
 * Checks just the fields used here, so an event isn't turned away because of some other field.
 */
const ImportOperationCompletedSchema = ImportCompletedSchema.pick({
  importId: true,
  vaultId: true,
  datastoreId: true,
  datasourceName: true,
  eventSequence: true,
  eventPackagePath: true,
});
type ImportOperationCompleted = z.infer<typeof ImportOperationCompletedSchema>;

export interface FidelityParts extends Required<VaultDoors> {
  readonly datastores: DatastoreAccess;
  readonly resolveVaultDataPath: (vaultId: string) => Promise<string | null>;
}

/** Finds out after each import how faithfully the vault shows what was imported, and remembers it. */
export class FidelityAnalysisSubsystem extends SubSystemBaseClass<typeof fidelityChannelConfig> {
  readonly #logger = OTelLoggerFactory.getLogger("kestrune.features.fidelity-analysis");
  readonly #parts: FidelityParts;
  readonly #results: FidelityResults;
  /**
   * Aborted once, at shutdown, and never renewed: an instance that was shut down analyses nothing
   * more.
   */
  readonly #end = new AbortController();
  /** One analysis at a time: after many imports in a row, the machine stays with its user. */
  readonly #turns = new AsyncSemaphore(1);
  /** The vaults whose sources were looked through for those that a rebuild has left without a grade. */
  readonly #caughtUp = new Set<string>();

  constructor(eventBus: CentralEventBus, parts: FidelityParts) {
    super(eventBus, { subsystemName: "fidelity-analysis", channelConfig: fidelityChannelConfig });
    this.#parts = parts;
    this.#results = new FidelityResults(parts.dbInfra.connectionManager, this.#logger);
  }

  override async initialize(): Promise<void> {
    await super.initialize();
    const { OPERATION_COMPLETED, UPDATE_OPERATION_COMPLETED } = ImportV2EventType;
    // A first import and a later update are judged alike; an update without news is sorted out in
    // onImportCompleted.
    for (const event of [OPERATION_COMPLETED, UPDATE_OPERATION_COMPLETED]) {
      this.subscribe(event, (payload) => this.#onCompletion(payload));
    }
    this.subscribe<{ vaultId: string }>(VaultEventType.REHYDRATION_COMPLETED, ({ vaultId }) =>
      this.#judgeRebuiltVault(vaultId),
    );
    this.onIpcEvent(FidelityIpcChannel.GET_RESULTS, (query) => this.#answerWindow(query));
    // The action receives only this function, not the subsystem, and checks the access of its
    // callers itself.
    const handleGetFidelityReport = (query: FidelityResultsQuery) => this.getFidelityResults(query);
    this.offerActions(createFidelityActions({ handleGetFidelityReport }, this.#parts.datastores));
    this.#logger.info("FidelityAnalysisSubsystem initialized");
  }

  override async shutdown(): Promise<void> {
    // Comes first, so that a running analysis is told to stop, waiting ones give up on their turn,
    // and the failures this causes aren't announced.
    this.#end.abort();
    await super.shutdown();
    this.#logger.info("FidelityAnalysisSubsystem shut down");
  }

  /** Never fails. */
  async onImportCompleted(completed: ImportOperationCompleted, signal = this.#end.signal): Promise<void> {
    const { importId, vaultId, datastoreId, eventSequence } = completed;
    if (!datastoreId) {
      const details = { importId, vaultId };
      this.#logger.warn("No datastore GUID in import event — skipping fidelity analysis", details);
      return;
    }
    // An update that found nothing new: what was said of its source still holds.
    if (eventSequence === undefined) return;
    // Stands before the try, so that the finally gives back only a turn that was really taken.
    await this.#turns.acquire();
    try {
      // Asked after the wait, not before: while other analyses ran, the application may have begun
      // to end, the vault may have closed or the datastore may have come to belong to a project.
      if (signal.aborted || this.#results.isOfProject(vaultId, datastoreId)) return;
      // A grade compares the source of this import with the vault as it is now. If the vault has
      // changed since, the comparison would blame this import for it.
      if (!this.#results.isJudgeable(vaultId, datastoreId, importId, eventSequence)) {
        this.#logger.info("The vault has moved on since this import, which gets no grade", { importId });
        return;
      }
      await this.#analyse(completed);
    } catch (failure) {
      // Every failure of the analysis ends here as an event and a log entry, which lets
      // #onCompletion drop the promise without an unhandled rejection.
      this.#announceFailure(completed, messageOf(failure));
    } finally {
      this.#turns.release();
    }
  }

  /** Callers see to it that the vault is open to whoever asks them. */
  getFidelityResults(query: FidelityResultsQuery): FidelityResultsAnswer {
    const answer = this.#results.getFidelityResults(query);
    const vaultId = toVaultId(query.vaultId);
    // After a rebuild, the application may have ended before all sources had their grades.
    if (!answer.result && !this.#caughtUp.has(vaultId)) void this.#judgeRebuiltVault(vaultId);
    return answer;
  }

  /** As if the imports from which it has its sources had just ended. What is left when it closes is done another time. */
  async #judgeRebuiltVault(vaultId: string): Promise<void> {
    // Noted before the first await, so that questions arriving during the round don't start a
    // second one.
    this.#caughtUp.add(vaultId);
    const databasePath = this.#results.findVaultDatabase(vaultId);
    const closing = new AbortController();
    // The listener hears of the closing of any database, so the path tells whether it is this
    // vault's.
    const stopListening = this.#parts.dbInfra.connectionManager.beforeClosing(async (path) => {
      if (path === databasePath) closing.abort();
    });
    // Ends the round at whichever comes first, the shutdown or the closing of this vault; the
    // closing of another vault leaves it running.
    const signal = AbortSignal.any([this.#end.signal, closing.signal]);
    try {
      for (const origin of this.#results.listUnjudgedOrigins(vaultId)) {
        // One source after the other. After an abort the rest are passed over, and they are still
        // listed as unjudged in the next round.
        if (!signal.aborted) await this.#judgeOrigin(vaultId, origin, signal);
      }
      // Forgets the vault after a round cut short, so that the next question without a result
      // takes up what is left.
      if (signal.aborted) this.#caughtUp.delete(vaultId);
    } catch (error) {
      const details = { vaultId, error: messageOf(error) };
      this.#logger.warn("The sources of a rebuilt vault get no grades for now", details);
    } finally {
      // Without this, each round would leave one more listener behind on the connection manager.
      stopListening();
    }
  }

  async #judgeOrigin(vaultId: string, origin: DatastoreOrigin, signal: AbortSignal): Promise<void> {
    const { datastoreGuid } = origin;
    // Catches for each source by itself: an event package that can't be read costs that source its
    // grade, but the loop goes on to the next.
    try {
      // Loaded only when a source has to be judged after a rebuild, which most runs of the
      // application needn't do.
      const { findImportBehind } = await import("./pipeline/find-import-behind.ts");
      const vaultPath = await this.#parts.resolveVaultDataPath(vaultId);
      const found = vaultPath && (await findImportBehind(vaultPath, origin));
      // Hands on the signal of the round. With the default one, a source waiting for its turn
      // would still be analysed after its vault has closed.
      if (found) await this.onImportCompleted({ vaultId, datastoreId: datastoreGuid, ...found }, signal);
    } catch (error) {
      const details = { vaultId, datastoreId: datastoreGuid, error: messageOf(error) };
      this.#logger.warn("A source of a rebuilt vault gets no grade before its next import", details);
    }
  }

  /** The bus waits for nobody. */
  #onCompletion(payload: unknown): void {
    const { data, error } = ImportOperationCompletedSchema.safeParse(payload);
    if (data) void this.onImportCompleted(data);
    else this.#logger.warn("Invalid import completion event payload", { error: z.prettifyError(error) });
  }

  async #answerWindow(query: FidelityResultsQuery): Promise<FidelityResultsAnswer> {
    // Not being able to open the vault and having no report look the same to the window: both give
    // an empty result.
    const vault = await openUserVault(query.vaultId, this.#parts).catch(() => undefined);
    return vault ? this.getFidelityResults(query) : { result: null };
  }

  async #analyse(completed: ImportOperationCompleted): Promise<void> {
    const { importId, vaultId, datastoreId: datastoreGuid, datasourceName, eventSequence } = completed;
    const subject = { vaultId, datastoreGuid, datasourceName, importId };
    // Taken once the turn has come, so the duration holds the analysis and the storing but not the
    // wait.
    const startedAt = Date.now();
    this.publish(FidelityEventType.ANALYSIS_STARTED, { ...subject, timestamp: startedAt });
    this.#logger.info("Fidelity analysis started", { importId, datastoreGuid, datasourceName });
    const { result, warnings } = await this.#runPipeline(completed);
    if (warnings.length > 0) {
      this.#logger.warn("Fidelity pipeline completed with warnings", { importId, warnings });
    }
    // The notice depends on the result really having been stored, because the window fetches it on
    // being told. The completion below is published either way.
    if (await this.#results.persistResult(vaultId, result, warnings, eventSequence ?? null)) {
      this.#publishOperationArtifactsReady(completed);
    }
    const { analysisType, overallGrade } = result;
    const outcome = { analysisType, overallGrade, durationMs: Date.now() - startedAt };
    this.publish(FidelityEventType.ANALYSIS_COMPLETED, { ...subject, ...outcome, timestamp: Date.now() });
    this.#logger.info("Fidelity analysis completed", { importId, datastoreGuid, ...outcome });
  }

  async #runPipeline(completed: ImportOperationCompleted): Promise<FidelityPipelineOutcome> {
    const { importId, vaultId, datastoreId, datasourceName, eventSequence, eventPackagePath } = completed;
    const vaultDatabasePath = this.#results.findVaultDatabase(vaultId);
    // Caught in onImportCompleted, which turns it into the failure event.
    if (!vaultDatabasePath) throw new Error(`Could not get vault DB connection for vault ${vaultId}`);
    // A failed lookup of the data folder doesn't end the analysis: the folder that holds the
    // database file takes its place below.
    const vaultPath = await this.#parts.resolveVaultDataPath(vaultId).catch(() => null);
    const task = {
      datasourceName,
      datastoreGuid: datastoreId,
      vaultId,
      correlationId: importId,
      eventSequence: eventSequence ?? null,
      eventPackagePath: eventPackagePath ?? null,
      vaultDatabasePath,
      vaultPath: vaultPath || dirname(vaultDatabasePath),
    };
    const { connectionManager } = this.#parts.dbInfra;
    // The pipeline gets the signal made for it here and not #end alone, so that it also stops when
    // its database is closed, and the closing needn't wait for a whole analysis.
    return whileDatabaseStays(connectionManager, vaultDatabasePath, this.#end.signal, (signal) =>
      analyseImport(task, signal, this.#logger),
    );
  }

  /** Told to the window, which shows the import. */
  #publishOperationArtifactsReady(completed: ImportOperationCompleted): void {
    const {
      importId: operationCorrelationId,
      vaultId,
      datastoreId: datastoreGuid,
      eventSequence,
    } = completed;
    // The event sequence is left out altogether when there is none, rather than sent as undefined.
    const notice = buildArtifactsReadyNotice({
      vaultId,
      datastoreGuid,
      operationCorrelationId,
      ...(eventSequence !== undefined && { eventSequence }),
      artifactsReady: ["fidelity-results"],
    });
    this.publish(OperationEventType.ARTIFACTS_READY, notice);
  }

  #announceFailure(completed: ImportOperationCompleted, error: string): void {
    const { importId, vaultId, datastoreId: datastoreGuid } = completed;
    // What the shutdown has cut off is no failure of the import, so neither an event nor a log
    // entry tells of it.
    if (this.#end.signal.aborted) return;
    // Runs within the catch of onImportCompleted. An error thrown by publishing would escape from
    // there and break the promise that it never fails.
    try {
      const details = { vaultId, datastoreGuid, importId, error, timestamp: Date.now() };
      this.publish(FidelityEventType.ANALYSIS_FAILED, details);
    } catch {
      // The log tells the same.
    }
    this.#logger.error("Fidelity analysis failed", { importId, datastoreGuid, error });
  }
}

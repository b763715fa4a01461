/*
 * Turns what happens to an active import into events and hands them to the publish function. The
 * methods build a payload from the import's current state, choose the event name by the kind of
 * operation where names differ, and end in one private method that adds the ids and drops
 * everything once silence has begun. Progress takes a detour through one pace per import, which is
 * ended and forgotten before the import's final event goes out. Silence is final: nothing here
 * lifts it again.
 */
import { ImportRunEventType, ImportV2EventType } from "../../../../../shared/channels/import.ts";
import { IMPORT_CANCELLED } from "../../../../../shared/imports/import-cancelled.ts";
import type {
  ImportCancelled,
  ImportCompleted,
  ImportFailed,
  ImportProgress,
  ImportStarted,
  ImportTrigger,
} from "../../../../../shared/imports/import-events.ts";
import type { PublishOptions } from "../../../interfaces/SubSystem/base/subsystem-base-class.ts";
import type { ImportWorkerSuccess } from "../pipeline/import-worker-result.ts";
import type { ActiveImport } from "./active-import.ts";
import { datastoreGuidOf } from "./datastore-guid-of.ts";
import { type OperationKind, operationKindOf } from "./operation-kind.ts";
import { ProgressPace } from "./progress-pace.ts";

export type PublishEvent = (eventName: string, payload: object, options: PublishOptions) => void;

interface RunEvents {
  readonly started: string;
  readonly cancelled: string;
  /** For who follows the import; the second name is for other parts of the system. */
  readonly completed: readonly [string, string];
  /**
   * The order within the pair counts, since a cancellation uses the second name alone.
   */
  readonly failed: readonly [string, string];
}

/**
 * Not each kind has names of its own. A cancelled update is told as IMPORT_CANCELLED, and a
 * reparse reaches other parts of the system under the names of an update.
 */
const EVENTS: Readonly<Record<OperationKind, RunEvents>> = {
  import: {
    started: ImportRunEventType.IMPORT_STARTED,
    cancelled: ImportRunEventType.IMPORT_CANCELLED,
    completed: [ImportRunEventType.IMPORT_COMPLETED, ImportV2EventType.OPERATION_COMPLETED],
    failed: [ImportRunEventType.IMPORT_FAILED, ImportV2EventType.OPERATION_FAILED],
  },
  update: {
    started: ImportRunEventType.UPDATE_STARTED,
    cancelled: ImportRunEventType.IMPORT_CANCELLED,
    completed: [ImportRunEventType.UPDATE_COMPLETED, ImportV2EventType.UPDATE_OPERATION_COMPLETED],
    failed: [ImportRunEventType.UPDATE_FAILED, ImportV2EventType.UPDATE_OPERATION_FAILED],
  },
  reparse: {
    started: ImportRunEventType.REPARSE_STARTED,
    cancelled: ImportRunEventType.REPARSE_CANCELLED,
    completed: [ImportRunEventType.REPARSE_COMPLETED, ImportV2EventType.UPDATE_OPERATION_COMPLETED],
    failed: [ImportRunEventType.REPARSE_FAILED, ImportV2EventType.UPDATE_OPERATION_FAILED],
  },
};

/** Tells the window, the event store and whoever waits for an import what becomes of it. */
export class ImportAnnouncer {
  readonly #publish: PublishEvent;
  /**
   * By import id. An entry appears with the first progress report and goes when the import
   * completes, fails or is cancelled.
   */
  readonly #paces = new Map<string, ProgressPace<ImportProgress>>();
  #isSilent = false;

  constructor(publish: PublishEvent) {
    this.#publish = publish;
  }

  started(active: ActiveImport, triggeredBy?: ImportTrigger): void {
    const { input } = active;
    const { datasourceName, metadata } = input;
    // The datastore that was resolved for the import goes before the one that the request named.
    // With neither, the event has no guid.
    const datastoreGuid = metadata?.resolvedDatastoreGuid ?? input.datastoreId;
    this.#tell<ImportStarted>(active, eventsOf(active).started, {
      ...describeImport(active),
      pluginId: datasourceName,
      ...(metadata?.resolvedDatastoreNumericId !== undefined && {
        datastoreId: metadata.resolvedDatastoreNumericId,
      }),
      ...(datastoreGuid && { datastoreGuid }),
      source: describeSource(active),
      isReparse: input.forceReparse === true,
      priorityTier: active.queueMetadata.priorityTier,
      ...(triggeredBy && { triggeredBy }),
    });
  }

  /** Not every report is passed on: there can be thousands a second. */
  progress(active: ActiveImport, progress: Omit<ImportProgress, "importId" | "vaultId" | "timestamp">): void {
    const { importId } = active;
    let pace = this.#paces.get(importId);
    if (!pace) {
      // The time is set again when the pace passes a report on, so the event bears the moment of
      // publishing and not that of the report.
      pace = new ProgressPace((report) =>
        this.#tell<ImportProgress>(active, ImportRunEventType.IMPORT_PROGRESS, {
          ...report,
          timestamp: Date.now(),
        }),
      );
      this.#paces.set(importId, pace);
    }
    pace.report({ ...identify(active), ...progress });
  }

  completed(
    active: ActiveImport,
    result: ImportWorkerSuccess,
    { isTempDbKept }: { readonly isTempDbKept: boolean },
  ): ImportCompleted {
    this.#endProgress(active);
    const { statistics, eventSequence, eventPackagePath, tempDbPath } = result;
    // The worker's guid comes first; the one derived from the import only fills a gap.
    const datastoreGuid = result.datastoreGuid ?? datastoreGuidOf(active);
    // Both datastoreId and datastoreGuid hold the guid here, while the worker's own datastoreId
    // goes into datastore._id. The sequence is tested by type, so that 0 is kept, whereas an empty
    // package path is left out.
    const completion: ImportCompleted = {
      ...describeImport(active),
      datastoreId: datastoreGuid,
      datastoreGuid,
      ...(result.datastoreId !== undefined && { datastore: { _id: result.datastoreId } }),
      durationMs: measureWork(active),
      statistics,
      ...(typeof eventSequence === "number" && { eventSequence }),
      ...(eventPackagePath && { eventPackagePath }),
      ...(isTempDbKept && { tempDbPath }),
      correlation: correlate(active),
    };
    for (const eventName of eventsOf(active).completed) this.#tell(active, eventName, completion);
    return completion;
  }

  failed(active: ActiveImport, error: ImportFailed["error"]): void {
    this.#endProgress(active);
    // Built once, so that both events agree on time and duration.
    const failure = describeFailure(active, error);
    for (const eventName of eventsOf(active).failed) this.#tell(active, eventName, failure);
  }

  cancelled(active: ActiveImport, reason: string): void {
    this.#endProgress(active);
    // The first name in `failed` is left unused, so who follows the import hears of a cancellation
    // and not of a failure as well.
    const { cancelled, failed } = eventsOf(active);
    this.#tell<ImportCancelled>(active, cancelled, { ...identify(active), reason });
    // Whoever started the import waits for its completion or its failure.
    this.#tell(active, failed[1], describeFailure(active, { message: IMPORT_CANCELLED }));
  }

  suspended(active: ActiveImport): void {
    const { progress } = active;
    this.#tell(active, ImportV2EventType.SUSPENDED, { ...identify(active), progress });
  }

  resumed(active: ActiveImport): void {
    this.#tell(active, ImportV2EventType.RESUMED, identify(active));
  }

  /** What is cut off from now on is told at the next start, as after a crash. */
  fallSilent(): void {
    // Set before the paces are ended, so that a report which one of them might still pass on is
    // stopped as well.
    this.#isSilent = true;
    for (const pace of this.#paces.values()) pace.end();
    this.#paces.clear();
  }

  #endProgress({ importId }: ActiveImport): void {
    this.#paces.get(importId)?.end();
    this.#paces.delete(importId);
  }

  #tell<Payload extends object>(
    { importId: executionId, correlationId }: ActiveImport,
    eventName: string,
    payload: Payload,
  ): void {
    if (!this.#isSilent) this.#publish(eventName, payload, { correlationId, executionId });
  }
}

function eventsOf({ input }: ActiveImport): RunEvents {
  return EVENTS[operationKindOf(input)];
}

function identify({ importId, input }: ActiveImport) {
  return { importId, vaultId: input.vaultId, timestamp: Date.now() };
}

function describeImport(active: ActiveImport) {
  // isUpdate depends on the named datastore alone and not on the kind of operation, so a reparse
  // that names one also counts as an update.
  const { datastoreName, datasourceName, datastoreId, metadata } = active.input;
  return {
    ...identify(active),
    datastoreName: metadata?.resolvedDatastoreName ?? datastoreName,
    datasourceName,
    isUpdate: datastoreId !== undefined,
    ...(metadata?.inboxDispatched && { inboxDispatched: true }),
  };
}

/**
 * The stage is read at the moment of the call. That is why ImportCanceller sets it to "cancelled"
 * before it announces anything. The guid is that of the request, so a failed import that named no
 * datastore has none.
 */
function describeFailure(active: ActiveImport, error: ImportFailed["error"]): ImportFailed {
  return {
    ...describeImport(active),
    ...(active.input.datastoreId && { datastoreGuid: active.input.datastoreId }),
    stage: active.currentStage,
    durationMs: measureWork(active),
    error,
    correlation: correlate(active),
  };
}

/** Without the time for which it had to wait, be it for other imports or for the user. */
function measureWork({ queueMetadata: { gateAcquiredAt } }: ActiveImport): number {
  // An import that never got through the gate has worked for 0 ms. One that passed it at 4000 and
  // ends at 9000 has worked for 5000 ms, however long it stood in line.
  return gateAcquiredAt === undefined ? 0 : Date.now() - gateAcquiredAt;
}

function describeSource({ input: { source, datasourceName, metadata } }: ActiveImport): string {
  // An original address that is present but empty yields the importer's name and not the path
  // below.
  if (metadata?.originalSourceUri !== undefined) return metadata.originalSourceUri || datasourceName;
  if ("path" in source) return source.path;
  // An empty list, a first file without a name and a source of another type all fall back to the
  // importer's name.
  return (source.type === "files" && source.files[0]?.name) || datasourceName;
}

function correlate({ input: { metadata, importType } }: ActiveImport): ImportCompleted["correlation"] {
  const { scheduleTaskId } = metadata ?? {};
  // What the metadata says comes first. Otherwise only "manual" means the user; a missing import
  // type counts as the schedule too.
  const triggeredBy = metadata?.triggeredBy ?? (importType === "manual" ? "user" : "schedule");
  return { triggeredBy, ...(scheduleTaskId && { scheduleTaskId }) };
}

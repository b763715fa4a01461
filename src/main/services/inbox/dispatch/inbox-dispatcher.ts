import { InboxEventType } from "../../../../../shared/channels/inbox.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { messageOf } from "../../../libs/message-of.ts";
import type { PublishInboxEvent } from "../inbox-events.ts";
import type { CandidateLedger } from "../ledger/candidate-ledger.ts";
import type { InboxArtifact } from "../pipeline/inbox-artifact.ts";
import type { ImportLauncher } from "./import-launcher.ts";
import type { InboxCompletionBridge, InboxTerminalResult } from "./inbox-completion-bridge.ts";
import type { InboxImportJob, MappingPolicy } from "./mapping-policy.ts";

/** A file for which the ledger has a pending row. */
export interface InboxCandidate {
  readonly ledgerRowId: number;
  readonly contentSha256: string;
  /** The content's hash as well. */
  readonly correlationId: string;
}

export interface InboxDispatchContext extends InboxCandidate {
  readonly vaultId: string;
  readonly artifact: InboxArtifact;
  /** To be filled instead of a new one. */
  readonly incompleteDatastore?: string | undefined;
}

type NamedCandidate = InboxCandidate & Pick<InboxArtifact, "artifactName">;

export interface InboxDispatcherParts {
  readonly mappingPolicy: Pick<MappingPolicy, "plan">;
  readonly launcher: Pick<ImportLauncher, "launch">;
  readonly ledger: Pick<CandidateLedger, "setImportId" | "markImported" | "markFailed">;
  readonly completion: Pick<InboxCompletionBridge, "onTerminal">;
  readonly publishEvent: PublishInboxEvent;
  readonly removeStaging: (stagingRoot: string, contentSha256: string) => Promise<void>;
  readonly stagingRoot: string;
  readonly afterFailure: (artifactName: string) => void;
}

/** Fewer than wait for room at the imports, which others need as well. */
const CROWD = 50;

const logger = OTelLoggerFactory.getLogger("kestrune.features.inbox.dispatch");

/** Has files imported, and notes how each import ends. */
export class InboxDispatcher {
  readonly #parts: InboxDispatcherParts;
  readonly #pendingUnsubs = new Map<number, () => void>();
  #nextEnd = Promise.withResolvers<void>();

  constructor(parts: InboxDispatcherParts) {
    this.#parts = parts;
  }

  /** Ends once the import is on its way, or was refused. */
  async dispatch(context: InboxDispatchContext): Promise<void> {
    const { artifact, vaultId, incompleteDatastore: datastoreId, ...candidate } = context;
    const { launcher, ledger, publishEvent } = this.#parts;
    const { plugin, artifactName } = artifact;
    const { correlationId, ledgerRowId } = candidate;
    const job = { ...this.#planOne(artifact), ...(datastoreId !== undefined && { datastoreId }) };
    let importId: string;
    try {
      ({ importId } = await launcher.launch(job, vaultId));
    } catch (error) {
      const message = messageOf(error);
      logger.error("Inbox import launch failed", { correlationId, plugin, ledgerRowId, error: message });
      await this.fail({ ...candidate, artifactName }, `Import launch failed: ${message}`);
      return;
    }
    // First of all: a short import may end while its id is being written down.
    this.follow(importId, { ...candidate, artifactName });
    await ledger.setImportId(ledgerRowId, importId);
    const { datastoreName, datasourceName } = job;
    publishEvent(InboxEventType.IMPORT_QUEUED, { correlationId, plugin: datasourceName, datastoreName });
    logger.info("Inbox import dispatched", { correlationId, importId, plugin, datastoreName, ledgerRowId });
  }

  /** Notes the end of an import that runs. */
  follow(importId: string, candidate: NamedCandidate): void {
    const { ledgerRowId } = candidate;
    const unsubscribe = this.#parts.completion.onTerminal(importId, (result) => {
      this.#pendingUnsubs.delete(ledgerRowId);
      this.#tellEnd();
      void this.#finalize(importId, candidate, result);
    });
    this.#pendingUnsubs.set(ledgerRowId, unsubscribe);
  }

  /** Waits until so few of the inbox's imports are left that there is room for another. */
  async whenCalm(): Promise<void> {
    while (this.#pendingUnsubs.size >= CROWD) await this.#nextEnd.promise;
  }

  /** For a file that doesn't get as far as to be imported, but may another time. */
  async fail(candidate: NamedCandidate, reason: string): Promise<void> {
    const { ledger, publishEvent } = this.#parts;
    const { ledgerRowId, correlationId, artifactName } = candidate;
    await ledger.markFailed(ledgerRowId, reason);
    await this.#removeStaging(candidate);
    publishEvent(InboxEventType.IMPORT_FAILED, { correlationId, reason, artifactName });
    this.#parts.afterFailure(artifactName);
  }

  /** Imports that go on are followed by whoever finds their rows pending. */
  dispose(): void {
    const { size: drainedSubscriptions } = this.#pendingUnsubs;
    for (const unsubscribe of this.#pendingUnsubs.values()) {
      try {
        unsubscribe();
      } catch (error) {
        logger.warn("Inbox dispatcher: completion unsubscribe threw on dispose", { error });
      }
    }
    this.#pendingUnsubs.clear();
    this.#tellEnd();
    if (drainedSubscriptions > 0) logger.debug("Inbox dispatcher disposed", { drainedSubscriptions });
  }

  #tellEnd(): void {
    this.#nextEnd.resolve();
    this.#nextEnd = Promise.withResolvers();
  }

  #planOne(artifact: InboxArtifact): InboxImportJob {
    const jobs = this.#parts.mappingPolicy.plan(artifact);
    const [job] = jobs;
    if (!job) throw new Error(`MappingPolicy produced no job for artifact "${artifact.artifactName}"`);
    if (jobs.length > 1) {
      const details = { plugin: artifact.plugin, jobCount: jobs.length };
      logger.warn("Inbox dispatcher: mapping policy returned >1 job; using the first", details);
    }
    return job;
  }

  async #finalize(importId: string, candidate: NamedCandidate, result: InboxTerminalResult): Promise<void> {
    const { ledgerRowId, correlationId, artifactName } = candidate;
    const details = { correlationId, importId, ledgerRowId };
    try {
      if (!result.success) {
        await this.fail(candidate, result.error);
        logger.warn("Inbox import failed", { ...details, error: result.error });
        return;
      }
      const { datastoreGuid, plugin } = result;
      await this.#parts.ledger.markImported(ledgerRowId, datastoreGuid);
      await this.#removeStaging(candidate);
      const completion = { correlationId, datastoreGuid, plugin, artifactName };
      this.#parts.publishEvent(InboxEventType.IMPORT_COMPLETED, completion);
      logger.info("Inbox import completed", { ...details, datastoreGuid });
    } catch (error) {
      logger.error("Inbox dispatcher: finalize threw on terminal event", { ...details, error });
    }
  }

  async #removeStaging({ correlationId, contentSha256 }: InboxCandidate): Promise<void> {
    const { removeStaging, stagingRoot } = this.#parts;
    try {
      await removeStaging(stagingRoot, contentSha256);
    } catch (error) {
      const details = { correlationId, contentSha256, error: messageOf(error) };
      logger.warn("Inbox dispatcher: staging cleanup failed", details);
    }
  }
}

import { InboxEventType } from "../../../../../shared/channels/inbox.ts";
import type { KnownSource } from "../../../../../shared/imports/recognition.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { messageOf } from "../../../libs/message-of.ts";
import type { PublishInboxEvent } from "../inbox-events.ts";
import type { CandidateLedger } from "../ledger/candidate-ledger.ts";
import type { InboxArtifact } from "../pipeline/inbox-artifact.ts";
import type { InboxSlotGate } from "../pipeline/inbox-slot-gate.ts";
import { AccountTurns } from "./account-turns.ts";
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
  /** To be filled instead of a new one, unless another source has got the export's account meanwhile. */
  readonly incompleteDatastore?: string | undefined;
  /** Ends the waiting for other exports of the same account. */
  readonly signal: AbortSignal;
}

type NamedCandidate = InboxCandidate & Pick<InboxArtifact, "artifactName">;

export interface InboxDispatcherParts {
  readonly mappingPolicy: Pick<MappingPolicy, "plan">;
  readonly launcher: Pick<ImportLauncher, "launch">;
  /** Those that have the account's entries, the one first that is to get more of them. */
  readonly findSourcesOfAccount: (account: string) => readonly KnownSource[];
  /** For a datastore that a first import has left empty, and that won't be filled any more. */
  readonly giveUp: (datastoreGuid: string) => Promise<void>;
  readonly ledger: Pick<CandidateLedger, "setImportId" | "noteWork" | "markImported" | "markFailed">;
  readonly completion: Pick<InboxCompletionBridge, "onTerminal">;
  readonly publishEvent: PublishInboxEvent;
  readonly removeStaging: (stagingRoot: string, contentSha256: string) => Promise<void>;
  readonly stagingRoot: string;
  /** Each import has a place here until its end is noted. */
  readonly room: Pick<InboxSlotGate, "release">;
  readonly afterImport: (contentSha256: string, datastoreGuid: string) => Promise<void>;
  readonly afterFailure: (artifactName: string) => void;
}

const logger = OTelLoggerFactory.getLogger("kestrune.features.inbox.dispatch");

/** Has files imported, and notes how each import ends. */
export class InboxDispatcher {
  readonly #parts: InboxDispatcherParts;
  /** By the ids of the imports, what ends the waiting for their ends. */
  readonly #pendingUnsubs = new Map<string, () => void>();
  readonly #turns = new AccountTurns();
  /** By the ids of the imports, what lets the next export of the same account have its turn. */
  readonly #endsOfTurns = new Map<string, () => void>();

  constructor(parts: InboxDispatcherParts) {
    this.#parts = parts;
  }

  /** Ends once the import is on its way, or was refused. Says whether it is. */
  async dispatch({ signal, ...context }: InboxDispatchContext): Promise<boolean> {
    const endTurn = await this.#turns.take(context.artifact.account, signal);
    let isOnItsWay = false;
    try {
      isOnItsWay = await this.#launch(context, endTurn);
    } finally {
      if (!isOnItsWay) endTurn();
    }
    return isOnItsWay;
  }

  async #launch(context: Omit<InboxDispatchContext, "signal">, endTurn: () => void): Promise<boolean> {
    const { artifact, vaultId, incompleteDatastore, ...candidate } = context;
    const { giveUp, launcher, ledger, publishEvent } = this.#parts;
    const { plugin, artifactName } = artifact;
    const { correlationId, ledgerRowId } = candidate;
    const job = this.#planOne(artifact, incompleteDatastore);
    let importId: string;
    try {
      if (incompleteDatastore !== undefined && job.datastoreId !== incompleteDatastore) {
        await giveUp(incompleteDatastore);
      }
      ({ importId } = await launcher.launch(job, vaultId, (id) => ledger.noteWork(ledgerRowId, id)));
    } catch (error) {
      const message = messageOf(error);
      logger.error("Inbox import launch failed", { correlationId, plugin, ledgerRowId, error: message });
      await this.fail({ ...candidate, artifactName }, `Import launch failed: ${message}`);
      return false;
    }
    // First of all: a short import may end while its id is being written down.
    this.#endsOfTurns.set(importId, endTurn);
    this.follow(importId, { ...candidate, artifactName });
    await ledger.setImportId(ledgerRowId, importId).catch((error) => {
      logger.error("Inbox dispatcher: the import's id can't be noted", { importId, ledgerRowId, error });
    });
    const { datastoreName, datasourceName } = job;
    publishEvent(InboxEventType.IMPORT_QUEUED, { correlationId, plugin: datasourceName, datastoreName });
    logger.info("Inbox import dispatched", { correlationId, importId, plugin, datastoreName, ledgerRowId });
    return true;
  }

  /** Notes the end of an import that waits or runs, and then gives its place back. */
  follow(importId: string, candidate: NamedCandidate): void {
    const unsubscribe = this.#parts.completion.onTerminal(importId, (result) => {
      void this.#finalize(importId, candidate, result).finally(() => this.#forget(importId));
    });
    this.#pendingUnsubs.set(importId, unsubscribe);
  }

  isFollowing(importId: string): boolean {
    return this.#pendingUnsubs.has(importId);
  }

  /** For a file whose content is in the vault. */
  async complete(
    candidate: NamedCandidate,
    { datastoreGuid, plugin }: { readonly datastoreGuid: string; readonly plugin: string },
  ): Promise<void> {
    const { ledgerRowId, correlationId, artifactName } = candidate;
    await this.#parts.ledger.markImported(ledgerRowId, datastoreGuid);
    await this.#removeStaging(candidate);
    const completion = { correlationId, datastoreGuid, plugin, artifactName };
    this.#parts.publishEvent(InboxEventType.IMPORT_COMPLETED, completion);
    await this.#parts.afterImport(candidate.contentSha256, datastoreGuid);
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
    for (const [importId, unsubscribe] of this.#pendingUnsubs) {
      this.#forget(importId);
      try {
        unsubscribe();
      } catch (error) {
        logger.warn("Inbox dispatcher: completion unsubscribe threw on dispose", { error });
      }
    }
    if (drainedSubscriptions > 0) logger.debug("Inbox dispatcher disposed", { drainedSubscriptions });
  }

  #forget(importId: string): void {
    if (this.#pendingUnsubs.delete(importId)) this.#parts.room.release();
    this.#endsOfTurns.get(importId)?.();
    this.#endsOfTurns.delete(importId);
  }

  #planOne(artifact: InboxArtifact, incompleteDatastore: string | undefined): InboxImportJob {
    const { account } = artifact;
    const ofAccount = account === undefined ? [] : this.#parts.findSourcesOfAccount(account);
    const knownSource = ofAccount.find(({ guid }) => guid !== incompleteDatastore);
    const jobs = this.#parts.mappingPolicy.plan(artifact, knownSource);
    const [job] = jobs;
    if (!job) throw new Error(`MappingPolicy produced no job for artifact "${artifact.artifactName}"`);
    if (jobs.length > 1) {
      const details = { plugin: artifact.plugin, jobCount: jobs.length };
      logger.warn("Inbox dispatcher: mapping policy returned >1 job; using the first", details);
    }
    return incompleteDatastore === undefined || knownSource
      ? job
      : { ...job, datastoreId: incompleteDatastore };
  }

  async #finalize(importId: string, candidate: NamedCandidate, result: InboxTerminalResult): Promise<void> {
    const { ledgerRowId, correlationId } = candidate;
    const details = { correlationId, importId, ledgerRowId };
    try {
      if (!result.success) {
        await this.fail(candidate, result.error);
        logger.warn("Inbox import failed", { ...details, error: result.error });
        return;
      }
      await this.complete(candidate, result);
      logger.info("Inbox import completed", { ...details, datastoreGuid: result.datastoreGuid });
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

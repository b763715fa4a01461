import { basename } from "node:path";
import { setImmediate } from "node:timers/promises";
import { InboxEventType } from "../../../../shared/channels/inbox.ts";
import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";
import { findSourcesOfAccount } from "../../features/import-v2/accounts/find-source-of-export.ts";
import { removeStaging } from "./archives/staging-folder.ts";
import { sweepStaging } from "./archives/sweep-staging.ts";
import { ImportLauncher } from "./dispatch/import-launcher.ts";
import { InboxCompletionBridge } from "./dispatch/inbox-completion-bridge.ts";
import { InboxDispatcher } from "./dispatch/inbox-dispatcher.ts";
import { MappingPolicy } from "./dispatch/mapping-policy.ts";
import type { PublishInboxEvent } from "./inbox-events.ts";
import type { InboxSurroundings, InboxVault } from "./inbox-runtime.ts";
import {
  CandidateLedger,
  type CandidateRow,
  type FileContent,
  INTERRUPTED,
} from "./ledger/candidate-ledger.ts";
import { readDatasource, readDatastoreState } from "./ledger/datastore-state.ts";
import type { InboxSlotGate } from "./pipeline/inbox-slot-gate.ts";
import { tellDuplicate } from "./pipeline/tell-duplicate.ts";

/** A task of the inbox that the history says to run. */
export interface RunningInboxTask {
  /** The hash of the file's content. */
  readonly correlation: string;
  /** The file's name. */
  readonly summary: string | null;
  /** Earlier versions have not noted it. */
  readonly vault_id: string | null;
}

export interface InboxImportsParts
  extends Pick<
    InboxSurroundings,
    "eventBus" | "importStarter" | "isImportRunning" | "publishEvent" | "listRunningTasks"
  > {
  readonly stagingRoot: string;
  readonly room: InboxSlotGate;
  readonly afterFailure: (artifactName: string) => void;
}

const TOLD_AT_ONCE = 5;
/** As after any other first import without success. */
const GIVE_UP = `
  UPDATE datastore SET status = 'failed'
  WHERE guid = ? AND status = 'pending' AND NOT EXISTS (SELECT 1 FROM block WHERE block.datastore = datastore._id)`;

const logger = OTelLoggerFactory.getLogger("kestrune.features.inbox.imports");

/** The imports of one vault's inbox. They go on, and their ends are noted, whether or not its folder is followed. */
export class InboxImports {
  readonly stagingRoot: string;
  readonly ledger: CandidateLedger;
  readonly dispatcher: InboxDispatcher;
  readonly publishEvent: PublishInboxEvent;
  readonly room: InboxSlotGate;
  /** By their paths, those of files that are being imported. Without a row, each look at the folder would read them again. */
  readonly copies = new Map<string, FileContent>();
  readonly #vault: InboxVault;
  readonly #parts: InboxImportsParts;

  constructor(vault: InboxVault, parts: InboxImportsParts) {
    const { eventBus, importStarter, stagingRoot, room, afterFailure } = parts;
    this.#vault = vault;
    this.#parts = parts;
    this.stagingRoot = stagingRoot;
    this.room = room;
    // The window and the history go by the vault.
    this.publishEvent = (type, payload) => parts.publishEvent(type, { vaultId: vault.id, ...payload });
    this.ledger = new CandidateLedger(vault);
    this.dispatcher = new InboxDispatcher({
      mappingPolicy: new MappingPolicy(),
      launcher: new ImportLauncher(importStarter),
      findSourcesOfAccount: (account) => findSourcesOfAccount(vault.connect(), account),
      giveUp: (guid) => vault.write((connection) => void connection.run(GIVE_UP, guid)),
      ledger: this.ledger,
      completion: new InboxCompletionBridge(eventBus),
      publishEvent: this.publishEvent,
      removeStaging,
      stagingRoot,
      room,
      afterImport: (...imported) => this.#noteCopies(...imported),
      afterFailure,
    });
  }

  readonly stateOfDatastore = (guid: string) => readDatastoreState(this.#vault.connect(), guid);

  /** To be called before the folder is followed: what is pending then without an import was cut off. */
  async settle(): Promise<void> {
    const { dispatcher, ledger } = this;
    const running = await ledger.reconcilePending(
      this.stateOfDatastore,
      (importId) => dispatcher.isFollowing(importId) || this.#parts.isImportRunning(importId),
    );
    for (const row of running) {
      if (dispatcher.isFollowing(row.import_id)) continue;
      void this.room.acquire();
      dispatcher.follow(row.import_id, toCandidate(row));
    }
    await sweepStaging(this.stagingRoot, new Set(running.map((row) => row.content_sha256)));
    try {
      await this.#endLostTasks();
    } catch (error) {
      logger.warn("Inbox manager: tasks that were cut off still count as running", { error });
    }
  }

  /** For a failed row whose content has come into the vault in another way. */
  async noteFound(row: CandidateRow, datastoreGuid: string): Promise<void> {
    const { artifact_path: artifactPath, content_sha256: correlationId } = row;
    this.publishEvent(InboxEventType.RUN_STARTED, { correlationId, artifactPath });
    await this.dispatcher.complete(toCandidate(row), this.#describe(datastoreGuid));
  }

  /** What is known of a copy must outlive the source that has its content. */
  async #noteCopies(contentSha256: string, datastoreGuid: string): Promise<void> {
    const copies = [...this.copies.values()].filter((copy) => copy.contentSha256 === contentSha256);
    for (const { artifactPath } of copies) this.copies.delete(artifactPath);
    await this.ledger.noteCopies(copies, datastoreGuid);
    for (const copy of copies) tellDuplicate(this.publishEvent, copy);
  }

  /** Nobody else tells how a task ended during which the application was closed. */
  async #endLostTasks(): Promise<void> {
    const tasks = this.#parts.listRunningTasks(this.#vault.id);
    for (const [index, task] of tasks.entries()) {
      if (index > 0 && index % TOLD_AT_ONCE === 0) await setImmediate();
      const row = this.ledger.findLatest(task.correlation);
      if (row || task.vault_id !== null) this.#endTask(task, row);
    }
  }

  #endTask({ correlation: correlationId, summary }: RunningInboxTask, row: CandidateRow | undefined): void {
    const artifactName = row ? basename(row.artifact_path) : (summary ?? "");
    switch (row?.status) {
      case "pending":
        return;
      case "imported": {
        const end = { correlationId, artifactName, ...this.#describe(row.datastore_guid ?? "") };
        this.publishEvent(InboxEventType.IMPORT_COMPLETED, end);
        return;
      }
      default: {
        const reason = row?.error ?? INTERRUPTED;
        this.publishEvent(InboxEventType.IMPORT_FAILED, { correlationId, reason, artifactName });
      }
    }
  }

  #describe(datastoreGuid: string): { readonly datastoreGuid: string; readonly plugin: string } {
    return { datastoreGuid, plugin: readDatasource(this.#vault.connect(), datastoreGuid) };
  }
}

function toCandidate({ _id, content_sha256, artifact_path }: CandidateRow) {
  return {
    ledgerRowId: _id,
    contentSha256: content_sha256,
    correlationId: content_sha256,
    artifactName: basename(artifact_path),
  };
}

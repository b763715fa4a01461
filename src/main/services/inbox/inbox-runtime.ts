import { existsSync } from "node:fs";
import { access, mkdir } from "node:fs/promises";
import { basename, dirname, join, resolve } from "node:path";
import type { InboxConfig } from "../../../../shared/inbox/inbox-config.ts";
import type { CentralEventBus } from "../../core/event-bus/central-event-bus.ts";
import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";
import type { UserVault } from "../../database/vault/open-user-vault.ts";
import type { ExportFileThreads } from "../../features/import-v2/archives/export-file-threads.ts";
import type { ImportStarter } from "../../features/import-v2/orchestration/import-v2-subsystem.ts";
import type { FileWatcher } from "../../filesystem/watcher/file-watcher.ts";
import { toSystemPath } from "../../filesystem/worker/system-path.ts";
import { wait } from "../../libs/wait.ts";
import { removeStaging } from "./archives/staging-folder.ts";
import { sweepStaging } from "./archives/sweep-staging.ts";
import { ImportLauncher } from "./dispatch/import-launcher.ts";
import { InboxCompletionBridge } from "./dispatch/inbox-completion-bridge.ts";
import { InboxDispatcher } from "./dispatch/inbox-dispatcher.ts";
import { MappingPolicy } from "./dispatch/mapping-policy.ts";
import type { PublishInboxEvent } from "./inbox-events.ts";
import { InboxScanner } from "./intake/inbox-scanner.ts";
import { InboxWatcher } from "./intake/inbox-watcher.ts";
import { CandidateLedger } from "./ledger/candidate-ledger.ts";
import { readDatastoreState } from "./ledger/datastore-state.ts";
import { ArtifactResolver } from "./pipeline/artifact-resolver.ts";
import { detectInboxArtifact } from "./pipeline/detect-inbox-artifact.ts";
import { InboxPipeline } from "./pipeline/inbox-pipeline.ts";

export type InboxVault = Pick<UserVault, "id" | "path" | "connect" | "write">;

export interface InboxSurroundings {
  readonly eventBus: Pick<CentralEventBus, "subscribe">;
  readonly importStarter: ImportStarter;
  readonly isImportRunning: (importId: string) => boolean;
  readonly publishEvent: PublishInboxEvent;
  readonly createFileWatcher: () => Pick<FileWatcher, "watch" | "unwatch" | "close">;
  readonly threads: Pick<ExportFileThreads, "run">;
  /** For so long a file must stay the same before it counts as written. */
  readonly stabilityMs?: number;
}

/** So many files are read at once. */
export const INBOX_CONCURRENCY = 4;

const logger = OTelLoggerFactory.getLogger("kestrune.features.inbox.runtime");

export function locateInbox(
  vault: Pick<InboxVault, "path">,
  config: Pick<InboxConfig, "folderPath"> | null,
): string {
  return config?.folderPath ? resolve(config.folderPath) : join(vault.path, "Inbox");
}

/** Follows the inbox of one vault from its selection until another is selected. */
export class InboxRuntime {
  readonly vaultId: string;
  readonly folderPath: string;
  readonly ledger: CandidateLedger;
  readonly pipeline: InboxPipeline;
  readonly #vault: InboxVault;
  readonly #stagingRoot: string;
  readonly #dispatcher: InboxDispatcher;
  readonly #fileWatcher: ReturnType<InboxSurroundings["createFileWatcher"]>;
  readonly #watcher: InboxWatcher;
  readonly #scanner: InboxScanner;
  readonly #isImportRunning: InboxSurroundings["isImportRunning"];
  readonly #interruption = new AbortController();

  constructor(
    vault: InboxVault,
    { config, stagingRoot }: { readonly config: InboxConfig; readonly stagingRoot: string },
    surroundings: InboxSurroundings,
  ) {
    const { eventBus, importStarter, isImportRunning, createFileWatcher, threads, stabilityMs } =
      surroundings;
    const { signal } = this.#interruption;
    // The window and the history go by the vault.
    const publishEvent: PublishInboxEvent = (type, payload) =>
      surroundings.publishEvent(type, { vaultId: vault.id, ...payload });
    this.vaultId = vault.id;
    this.folderPath = locateInbox(vault, config);
    this.#vault = vault;
    this.#stagingRoot = stagingRoot;
    this.#isImportRunning = isImportRunning;
    this.ledger = new CandidateLedger(vault);
    this.#dispatcher = new InboxDispatcher({
      mappingPolicy: new MappingPolicy(),
      launcher: new ImportLauncher(importStarter),
      ledger: this.ledger,
      completion: new InboxCompletionBridge(eventBus),
      ...{ publishEvent, removeStaging, stagingRoot },
      afterFailure: (artifactName) => void this.#findRenamed(artifactName),
    });
    this.pipeline = new InboxPipeline({
      ledger: this.ledger,
      dispatcher: this.#dispatcher,
      datastoreExists: (guid) => this.stateOfDatastore(guid) !== "missing",
      hashFile: (path) => threads.run("hashFile", path, signal),
      resolver: new ArtifactResolver({
        detect: (path) => detectInboxArtifact(path, (zipPath) => threads.run("sniffZip", zipPath, signal)),
        unpack: (task) => threads.run("unpackExport", task, signal),
        ...{ stagingRoot, signal },
      }),
      ...{ publishEvent, vaultId: vault.id, concurrency: INBOX_CONCURRENCY, signal },
    });
    this.#scanner = new InboxScanner(this.pipeline, (ms) => wait(ms, signal), stabilityMs);
    this.#fileWatcher = createFileWatcher();
    this.#watcher = new InboxWatcher({
      folderPath: this.folderPath,
      virtualPath: config.folderPath === null ? `vault://${vault.id}/Inbox` : toSystemPath(this.folderPath),
      fileWatcher: this.#fileWatcher,
      ...{ eventBus, pipeline: this.pipeline },
    });
  }

  readonly stateOfDatastore = (guid: string) => readDatastoreState(this.#vault.connect(), guid);

  /** Ends once all that waits in the folder is being imported, or won't be. */
  async start(): Promise<void> {
    // A vault's folder that is made anew would hide that its drive is missing.
    await access(dirname(this.folderPath));
    await mkdir(this.folderPath, { recursive: true });
    await this.#settleEarlierImports();
    // What comes while the folder is looked through is heard of already.
    await this.#watcher.start();
    await this.#catchUp();
  }

  /** Ends what is under way with files soon; the next start begins it anew. Imports go on. */
  interrupt(): void {
    this.#interruption.abort();
  }

  /** What fails is told in the log, and the rest stops all the same. */
  async stop(): Promise<void> {
    this.interrupt();
    await this.#attempt("watcher.stop", () => this.#watcher.stop());
    await this.#attempt("fileWatcher.close", () => this.#fileWatcher.close());
    await this.#attempt("pipeline.drain", () => this.pipeline.drain());
    await this.#attempt("dispatcher.dispose", () => this.#dispatcher.dispose());
  }

  async #catchUp(): Promise<void> {
    await this.#scanner.scan(this.folderPath).catch((error) => {
      if (!this.#interruption.signal.aborted) throw error;
    });
  }

  async #settleEarlierImports(): Promise<void> {
    const running = await this.ledger.reconcilePending(this.stateOfDatastore, this.#isImportRunning);
    for (const row of running) {
      this.#dispatcher.follow(row.import_id, {
        ledgerRowId: row._id,
        contentSha256: row.content_sha256,
        correlationId: row.content_sha256,
        artifactName: basename(row.artifact_path),
      });
    }
    await sweepStaging(this.#stagingRoot, new Set(running.map((row) => row.content_sha256)));
  }

  /** While a file waited for its import, it counted as a copy of itself under any new name. */
  async #findRenamed(artifactName: string): Promise<void> {
    if (this.#interruption.signal.aborted || existsSync(join(this.folderPath, artifactName))) return;
    await this.#catchUp().catch((error) => {
      logger.error("Inbox manager: renamed files can't be found", { vaultId: this.vaultId, error });
    });
  }

  async #attempt(step: string, work: () => unknown): Promise<void> {
    try {
      await work();
    } catch (error) {
      logger.warn(`Inbox manager: ${step} threw on teardown`, { vaultId: this.vaultId, error });
    }
  }
}

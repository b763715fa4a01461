import { existsSync } from "node:fs";
import { access, mkdir } from "node:fs/promises";
import { dirname, join, resolve } from "node:path";
import type { InboxConfig } from "../../../../shared/inbox/inbox-config.ts";
import type { CentralEventBus } from "../../core/event-bus/central-event-bus.ts";
import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";
import { listLostDatastoreFolders } from "../../database/vault/kept-datastore-folders.ts";
import type { UserVault } from "../../database/vault/open-user-vault.ts";
import type { ExportFileThreads } from "../../features/import-v2/archives/export-file-threads.ts";
import type { ImportStarter } from "../../features/import-v2/orchestration/import-v2-subsystem.ts";
import { requireVaultFolder } from "../../filesystem/guards/require-vault-folder.ts";
import type { FileWatcher } from "../../filesystem/watcher/file-watcher.ts";
import { toSystemPath } from "../../filesystem/worker/system-path.ts";
import { messageOf } from "../../libs/message-of.ts";
import { wait } from "../../libs/wait.ts";
import type { PublishInboxEvent } from "./inbox-events.ts";
import type { InboxImports, RunningInboxTask } from "./inbox-imports.ts";
import { InboxScanner } from "./intake/inbox-scanner.ts";
import { InboxWatcher } from "./intake/inbox-watcher.ts";
import { ArtifactResolver } from "./pipeline/artifact-resolver.ts";
import { detectInboxArtifact } from "./pipeline/detect-inbox-artifact.ts";
import { InboxPipeline } from "./pipeline/inbox-pipeline.ts";

export type InboxVault = Pick<UserVault, "id" | "path" | "databasePath" | "connect" | "write">;

export interface InboxSurroundings {
  readonly eventBus: Pick<CentralEventBus, "subscribe">;
  readonly importStarter: ImportStarter;
  readonly isImportRunning: (importId: string) => boolean;
  readonly publishEvent: PublishInboxEvent;
  /** Those that the history says to run in a vault, and those of no vault. */
  readonly listRunningTasks: (vaultId: string) => readonly RunningInboxTask[];
  readonly createFileWatcher: () => Pick<FileWatcher, "watch" | "unwatch" | "close">;
  readonly threads: Pick<ExportFileThreads, "run">;
  /** For so long a file must stay the same before it counts as written. */
  readonly stabilityMs?: number;
  readonly lookIntervalMs?: number;
}

/** So many files are read at once. */
export const INBOX_CONCURRENCY = 4;
const LOOK_INTERVAL_MS = 5 * 60_000;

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
  readonly pipeline: InboxPipeline;
  readonly #fileWatcher: ReturnType<InboxSurroundings["createFileWatcher"]>;
  readonly #watcher: InboxWatcher;
  readonly #scanner: InboxScanner;
  readonly #lookIntervalMs: number;
  readonly #requireOuterFolder: () => Promise<void>;
  readonly #interruption = new AbortController();
  #problem: string | null = null;

  constructor(
    vault: InboxVault,
    config: InboxConfig,
    { copies, dispatcher, ledger, publishEvent, room, stagingRoot, stateOfDatastore }: InboxImports,
    { eventBus, createFileWatcher, threads, stabilityMs, lookIntervalMs }: InboxSurroundings,
  ) {
    const { signal } = this.#interruption;
    this.vaultId = vault.id;
    this.folderPath = locateInbox(vault, config);
    this.#lookIntervalMs = lookIntervalMs ?? LOOK_INTERVAL_MS;
    this.#requireOuterFolder = () =>
      config.folderPath ? access(dirname(this.folderPath)) : requireVaultFolder(vault);
    this.pipeline = new InboxPipeline({
      ledger,
      copies,
      dispatcher,
      room,
      datastoreExists: (guid) =>
        stateOfDatastore(guid) !== "missing" || listLostDatastoreFolders(vault.connect()).includes(guid),
      hashFile: (path) => threads.run("hashFile", path, signal),
      resolver: new ArtifactResolver({
        detect: (path) =>
          detectInboxArtifact(path, {
            sniffZip: (zipPath) => threads.run("sniffZip", zipPath, signal),
            findImporterOf: (file) => threads.run("findImporterOf", file, signal),
          }),
        unpack: (task) => threads.run("unpackExport", task, signal),
        stagingRoot,
        signal,
      }),
      publishEvent,
      vaultId: vault.id,
      isOwnInbox: config.folderPath === null,
      concurrency: INBOX_CONCURRENCY,
      signal,
    });
    this.#scanner = new InboxScanner(this.pipeline, (ms) => wait(ms, signal), stabilityMs);
    this.#fileWatcher = createFileWatcher();
    this.#watcher = new InboxWatcher({
      folderPath: this.folderPath,
      virtualPath: config.folderPath === null ? `vault://${vault.id}/Inbox` : toSystemPath(this.folderPath),
      fileWatcher: this.#fileWatcher,
      eventBus,
      pipeline: this.pipeline,
    });
  }

  /** Why the folder can't be followed. */
  get problem(): string | null {
    return this.#problem;
  }

  /** Whether the system won't tell of new files, which are found by looking for them then. */
  get isUnreported(): boolean {
    return this.#watcher.isRefused;
  }

  /** Ends once the folder is followed. What waits there is taken up meanwhile. */
  async start(): Promise<void> {
    await this.#follow();
    void this.#keepLooking();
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
  }

  /** While a file waited for its import, it counted as a copy of itself under any new name. */
  findRenamed(artifactName: string): void {
    if (!existsSync(join(this.folderPath, artifactName))) void this.#look();
  }

  async #follow(): Promise<void> {
    const { signal } = this.#interruption;
    try {
      // A folder that is made anew would hide that its drive is missing.
      await this.#requireOuterFolder();
      await mkdir(this.folderPath, { recursive: true });
      signal.throwIfAborted();
      await this.#watcher.renew();
      this.#problem = null;
      // Whoever has stopped it meanwhile has closed no more than was there then.
      if (signal.aborted) await this.#fileWatcher.close();
    } catch (error) {
      if (signal.aborted) return;
      // The next look tries again, and need not tell the same again.
      const problem = messageOf(error);
      if (problem !== this.#problem) {
        logger.error("Inbox manager: the inbox can't be followed", { vaultId: this.vaultId, error });
      }
      this.#problem = problem;
    }
  }

  /** Not every system tells of what comes from another computer, and none of what comes while a drive is away. */
  async #keepLooking(): Promise<void> {
    const { signal } = this.#interruption;
    for (;;) {
      // What comes while the folder is looked through is heard of already.
      await this.#look();
      await wait(this.#lookIntervalMs, signal).catch(() => {});
      if (signal.aborted) return;
      await this.#follow();
    }
  }

  async #look(): Promise<void> {
    const { signal } = this.#interruption;
    try {
      signal.throwIfAborted();
      await this.#requireOuterFolder();
      await this.#scanner.scan(this.folderPath);
    } catch (error) {
      if (signal.aborted) return;
      logger.error("Inbox manager: the inbox can't be looked through", { vaultId: this.vaultId, error });
    }
  }

  async #attempt(step: string, work: () => unknown): Promise<void> {
    try {
      await work();
    } catch (error) {
      logger.warn(`Inbox manager: ${step} threw on teardown`, { vaultId: this.vaultId, error });
    }
  }
}

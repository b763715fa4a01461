import { access, lstat } from "node:fs/promises";
import { basename, isAbsolute, resolve } from "node:path";
import { VaultEventType } from "../../../../shared/channels/vault.ts";
import type { InboxConfig, InboxConfigPatch } from "../../../../shared/inbox/inbox-config.ts";
import type { InboxEntry, InboxStatus } from "../../../../shared/inbox/inbox-status.ts";
import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";
import { listLostDatastoreFolders } from "../../database/vault/kept-datastore-folders.ts";
import { toVaultId } from "../../database/vault-names.ts";
import { messageOf } from "../../libs/message-of.ts";
import { readSourceNotes } from "../vault/manifest/source-notes.ts";
import { addImportedFiles, listImportedFiles } from "../vault/rehydration/imported-files.ts";
import { removeStagingOfVault, stagingRootOf } from "./archives/sweep-staging.ts";
import type { InboxConfigStorage } from "./config/inbox-config-storage.ts";
import { InboxImports } from "./inbox-imports.ts";
import { InboxRuntime, type InboxSurroundings, type InboxVault, locateInbox } from "./inbox-runtime.ts";
import { CandidateLedger, type CandidateRow } from "./ledger/candidate-ledger.ts";
import { LifecycleQueue } from "./lifecycle-queue.ts";
import { InboxSlotGate } from "./pipeline/inbox-slot-gate.ts";

export interface InboxManagerDeps extends InboxSurroundings {
  readonly configStorage: Pick<InboxConfigStorage, "get" | "upsert" | "listChosenFolders">;
  /** Fails for a vault that isn't the user's own or isn't there. */
  readonly openVault: (vaultId: string) => Promise<InboxVault>;
  readonly resolveActiveVaultId: () => Promise<string | null>;
  /** Then what is written to the vault can be lost, and nothing can be imported. */
  readonly isBeingRebuilt: (vaultId: string) => boolean;
  /** Before it, the databases may still be changed by migrations. */
  readonly waitForBootReady: () => Promise<void>;
  /** Below it, each vault has a folder for unpacked archives. */
  readonly stagingRootBase: string;
}

/** So many of the inbox's imports wait or run at most, so that others have their turn soon. */
const IMPORTS_AT_ONCE = 50;

const logger = OTelLoggerFactory.getLogger("kestrune.features.inbox.manager");

/** Follows the inbox of the selected vault. */
export class InboxManager {
  readonly #deps: InboxManagerDeps;
  readonly #lifecycle = new LifecycleQueue();
  readonly #room = new InboxSlotGate(IMPORTS_AT_ONCE);
  /** Of all vaults that were selected: their imports go on when another is. */
  readonly #imports = new Map<string, InboxImports>();
  #vaultSubscriptions: readonly (() => void)[] = [];
  #stopping = Promise.withResolvers<void>();
  #started = false;
  #currentVaultId: string | undefined;
  #active: InboxRuntime | undefined;
  /** Why the current vault's inbox can't be followed. */
  #problem: string | null = null;

  constructor(deps: InboxManagerDeps) {
    this.#deps = deps;
  }

  start(): void {
    if (this.#started) return;
    this.#started = true;
    this.#stopping = Promise.withResolvers();
    const { eventBus } = this.#deps;
    this.#vaultSubscriptions = [
      eventBus.subscribe(VaultEventType.VAULT_SELECTED, ({ data }) => this.#handleSelection(data)),
      eventBus.subscribe(VaultEventType.VAULT_MOVED, ({ data }) => this.#handleMove(data)),
      eventBus.subscribe(VaultEventType.VAULT_DELETED, ({ data }) => this.#handleDeletion(data)),
    ];
    this.#lifecycle.enqueue(() => this.#activateAtStart());
    logger.info("Inbox manager: started");
  }

  async stop(): Promise<void> {
    if (!this.#started) return;
    this.#started = false;
    this.#stopping.resolve();
    for (const unsubscribe of this.#vaultSubscriptions) {
      try {
        unsubscribe();
      } catch (error) {
        logger.warn("Inbox manager: vault unsubscribe threw on stop", { error });
      }
    }
    this.#vaultSubscriptions = [];
    this.#active?.interrupt();
    await this.#lifecycle.settle();
    await this.teardownActive();
    for (const { dispatcher } of this.#imports.values()) dispatcher.dispose();
    this.#imports.clear();
    logger.info("Inbox manager: stopped");
  }

  /** Ends once the vault's inbox is followed, or won't be. */
  async activateVault(vaultId: string): Promise<void> {
    this.#currentVaultId = vaultId;
    this.#problem = null;
    await this.teardownActive();
    if (!this.#started || this.#deps.isBeingRebuilt(vaultId)) return;
    const config = this.#deps.configStorage.get(vaultId);
    try {
      const vault = await this.#deps.openVault(vaultId);
      const imports = this.#importsOf(vault);
      await imports.settle();
      if (config?.enabled) await this.#follow(vault, config, imports);
    } catch (error) {
      if (config?.enabled) this.#problem = messageOf(error);
      logger.error("Inbox manager: what came into the inbox can't be told", { vaultId, error });
    }
    if (config?.enabled) return;
    const details = { vaultId, configured: config !== null };
    logger.info("Inbox manager: inbox disabled for vault; not watching", details);
  }

  /** For a vault whose inbox is to be followed in another way, or not at all for now. */
  async renew(vaultId: string): Promise<void> {
    if (!this.#started || vaultId !== this.#currentVaultId) return;
    this.#active?.interrupt();
    await this.#lifecycle.runExclusive(() => this.activateVault(vaultId));
  }

  async handleVaultDeleted(vaultId: string): Promise<void> {
    if (vaultId === this.#currentVaultId) this.#currentVaultId = undefined;
    try {
      if (vaultId === this.#active?.vaultId) await this.teardownActive();
      this.#imports.get(vaultId)?.dispatcher.dispose();
      this.#imports.delete(vaultId);
      await removeStagingOfVault(this.#deps.stagingRootBase, vaultId);
    } catch (error) {
      logger.warn("Inbox manager: teardown on VAULT_DELETED failed (best-effort)", { vaultId, error });
    }
  }

  async teardownActive(): Promise<void> {
    const runtime = this.#active;
    if (!runtime) return;
    this.#active = undefined;
    await runtime.stop();
    logger.info("Inbox manager: torn down active vault inbox", { vaultId: runtime.vaultId });
  }

  getConfig(vaultId: string): { readonly config: InboxConfig | null } {
    return { config: this.#deps.configStorage.get(toVaultId(vaultId)) };
  }

  /** Whether what comes to lie in a folder is imported, now or once another vault is selected. */
  isInbox(folder: string): boolean {
    const inboxes = this.#deps.configStorage.listChosenFolders();
    if (this.#active) inboxes.push(this.#active.folderPath);
    return inboxes.some((path) => resolve(path) === resolve(folder));
  }

  /** Takes effect at once for the selected vault, and for others when they are selected. */
  async setConfig(reference: string, patch: InboxConfigPatch): Promise<InboxConfig> {
    const { configStorage, resolveActiveVaultId } = this.#deps;
    if (patch.folderPath && !isAbsolute(patch.folderPath)) {
      throw new Error(`An inbox needs the whole path of its folder: ${patch.folderPath}`);
    }
    const vaultId = toVaultId(reference);
    const config = await configStorage.upsert(vaultId, patch);
    const currentVaultId = this.#currentVaultId ?? (await resolveActiveVaultId());
    if (this.#started && vaultId === currentVaultId) {
      this.#active?.interrupt();
      await this.#lifecycle.runExclusive(() => this.activateVault(vaultId));
    }
    return config;
  }

  async getStatus(reference: string): Promise<InboxStatus> {
    const vaultId = toVaultId(reference);
    const vault = await this.#deps.openVault(vaultId);
    const config = this.#deps.configStorage.get(vaultId);
    const ledger = new CandidateLedger(vault);
    const folderPath = locateInbox(vault, config);
    const problem = vaultId === this.#currentVaultId ? await this.#findProblem(folderPath) : null;
    const runtime = this.#runtimeOf(vaultId);
    const isUnreported = runtime?.isUnreported ?? false;
    const counts = ledger.statusCounts();
    return {
      enabled: config?.enabled ?? false,
      isWatching: runtime !== undefined && problem === null && !isUnreported,
      isUnreported,
      folderPath,
      hasOwnFolder: !config?.folderPath,
      problem,
      counts: { ...counts, pending: counts.pending + (runtime?.pipeline.unclaimedCount ?? 0) },
      entries: [
        ...ledger.list("pending"),
        // Of what a person has removed or renamed, there is nothing more to decide.
        ...(await leaveOutGone(ledger.list("failed"))),
        ...(await leaveOutGone(ledger.list("unsupported").filter(isPutThere))),
        ...ledger.list("imported"),
      ].map(toEntry),
    };
  }

  /** Not before it is clear whether the inbox is followed: a file could fall between its tidying and its following. */
  async retry(reference: string, rowId: number): Promise<{ readonly retried: boolean }> {
    return this.#lifecycle.runExclusive(() => this.#retry(toVaultId(reference), rowId));
  }

  async #retry(vaultId: string, rowId: number): Promise<{ readonly retried: boolean }> {
    const runtime = this.#runtimeOf(vaultId);
    const imports = this.#imports.get(vaultId);
    // While nobody follows the inbox, the row waits until somebody does.
    if (!runtime || !imports) {
      const ledger = new CandidateLedger(await this.#deps.openVault(vaultId));
      return { retried: await ledger.retry(rowId) };
    }
    const { ledger, stateOfDatastore } = imports;
    const row = ledger.get(rowId);
    if (row?.status !== "failed") return { retried: false };
    const datastoreGuid = ledger.findDatastore(row, stateOfDatastore);
    if (datastoreGuid) {
      await imports.noteFound(row, datastoreGuid);
      return { retried: true };
    }
    const incomplete = ledger.findIncompleteDatastore(row, stateOfDatastore);
    const retried = await ledger.retry(rowId, incomplete);
    if (retried) void runtime.pipeline.resume({ ...row, datastore_guid: incomplete ?? null });
    return { retried };
  }

  async dismiss(
    vaultId: string,
    rowId: number,
    withAlike?: boolean,
  ): Promise<{ readonly dismissed: boolean }> {
    const ledger = new CandidateLedger(await this.#deps.openVault(toVaultId(vaultId)));
    return { dismissed: await ledger.dismiss(rowId, withAlike) };
  }

  async #follow(vault: InboxVault, config: InboxConfig, imports: InboxImports): Promise<void> {
    const runtime = new InboxRuntime(vault, config, imports, this.#deps);
    this.#active = runtime;
    await rememberLostImports(vault, runtime.folderPath);
    await runtime.start();
    const { vaultId, folderPath, problem } = runtime;
    if (problem !== null) return;
    const { stagingRoot } = imports;
    logger.info("Inbox manager: activated vault inbox", { vaultId, folderPath, stagingRoot });
  }

  #importsOf(vault: InboxVault): InboxImports {
    const known = this.#imports.get(vault.id);
    if (known) return known;
    const imports = new InboxImports(vault, {
      ...this.#deps,
      stagingRoot: stagingRootOf(this.#deps.stagingRootBase, vault.id),
      room: this.#room,
      afterFailure: (artifactName) => this.#runtimeOf(vault.id)?.findRenamed(artifactName),
    });
    this.#imports.set(vault.id, imports);
    return imports;
  }

  #runtimeOf(vaultId: string): InboxRuntime | undefined {
    return this.#active?.vaultId === vaultId ? this.#active : undefined;
  }

  async #findProblem(folderPath: string): Promise<string | null> {
    const problem = this.#problem ?? this.#active?.problem ?? null;
    if (problem !== null || !this.#active) return problem;
    return access(folderPath).then(() => null, messageOf);
  }

  #handleSelection(data: unknown): void {
    const { vault } = data as { readonly vault?: { readonly id?: string } };
    if (!vault?.id) {
      logger.warn("Inbox manager: VAULT_SELECTED without a vault id; ignoring");
      return;
    }
    const vaultId = toVaultId(vault.id);
    // What it still does with files would keep the next inbox waiting.
    this.#active?.interrupt();
    this.#lifecycle.enqueue(() => this.activateVault(vaultId));
  }

  /** Its own inbox has moved with it. */
  #handleMove(data: unknown): void {
    const { vaultId: reference } = data as { readonly vaultId: string };
    const vaultId = toVaultId(reference);
    if (vaultId !== this.#currentVaultId) return;
    this.#active?.interrupt();
    this.#lifecycle.enqueue(() => this.activateVault(vaultId));
  }

  #handleDeletion(data: unknown): void {
    const { vaultId: reference } = data as { readonly vaultId?: string };
    if (!reference) return;
    const vaultId = toVaultId(reference);
    if (this.#active?.vaultId === vaultId) this.#active.interrupt();
    this.#lifecycle.enqueue(() => this.handleVaultDeleted(vaultId));
  }

  async #activateAtStart(): Promise<void> {
    await Promise.race([this.#deps.waitForBootReady(), this.#stopping.promise]);
    if (!this.#started) return;
    const vaultId = await this.#deps.resolveActiveVaultId();
    if (vaultId) await this.activateVault(toVaultId(vaultId));
  }
}

/** Programs leave files of their own in every folder. */
const isPutThere = ({ artifact_path: path }: CandidateRow): boolean =>
  !/^(?:\.|desktop\.ini$|thumbs\.db$)/i.test(basename(path));

async function leaveOutGone(rows: readonly CandidateRow[]): Promise<CandidateRow[]> {
  const files = await Promise.all(rows.map((row) => lstat(row.artifact_path).catch(() => null)));
  return rows.filter((_, index) => files[index]);
}

function toEntry(row: CandidateRow): InboxEntry {
  return {
    rowId: row._id,
    path: row.artifact_path,
    status: row.status,
    reason: row.error,
    datastoreGuid: row.datastore_guid,
    importId: row.import_id,
    at: row.imported_at_ms ?? row.last_seen_ms,
  };
}

/** A vault that has lost its database can be rebuilt: until then, its files must not come in anew. */
async function rememberLostImports(vault: InboxVault, folderPath: string): Promise<void> {
  const lost = new Set(listLostDatastoreFolders(vault.connect()));
  if (lost.size === 0) return;
  const { datastores } = await readSourceNotes(vault.path);
  const files = await listImportedFiles(
    folderPath,
    datastores.filter(({ guid }) => lost.has(guid)),
  );
  await vault.write((connection) => addImportedFiles(connection, files));
}

import { SourceDiscoveryEvents } from "../../../../shared/channels/source-discovery.ts";
import type {
  AppliedSelection,
  DatastoreCandidate,
  DiscoveryFinding,
  DiscoveryReport,
  DiscoveryScanState,
} from "../../../../shared/source-discovery/discovery-report.ts";
import type { NamedLogger } from "../../core/logging/named-logger.ts";
import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";
import { toVaultId } from "../../database/vault-names.ts";
import { messageOf } from "../../libs/message-of.ts";
import type { DatastoreName } from "./apply/apply-context.ts";
import { applyDiscoverySelection } from "./apply/apply-discovery-selection.ts";
import type { DispatchBoundary } from "./apply/dispatch-boundary.ts";
import { updateFoundFile } from "./apply/update-found-file.ts";
import { resolveAnew } from "./resolve-anew.ts";
import { type ResolveDeps, resolveFindingTarget } from "./resolve-finding-target.ts";
import type { DiscoveryScanOptions, DiscoveryScanResult } from "./scan/discovery-scan-run.ts";
import { ScanCancelToken } from "./scan/scan-cancel-token.ts";
import { scanInThread, type ThreadedScan } from "./scan/scan-in-thread.ts";
import { settleInterrupted } from "./settle-interrupted.ts";
import type { ReportRequest } from "./store/discovery-report-queries.ts";
import type { SourceDiscoveryStore } from "./store/source-discovery-store.ts";

export interface SourceDiscoveryParts {
  readonly logger?: NamedLogger;
  readonly ledger: SourceDiscoveryStore;
  readonly dispatchBoundary?: DispatchBoundary;
  readonly runScan?: (scan: ThreadedScan) => Promise<DiscoveryScanResult>;
  readonly now?: () => number;
  createResolveDeps(vaultId: string): Promise<ResolveDeps>;
  emit(eventName: string, payload: object, vaultId: string): void;
  /** Nothing for one that is not in use any more. */
  resolveDatastore?(vaultId: string, guid: string): Promise<DatastoreName | null | undefined>;
  isNameTaken?(vaultId: string, name: string): Promise<boolean>;
  /** Newest first. */
  findDatastoresByDatasource?(vaultId: string, datasource: string): Promise<readonly DatastoreName[]>;
}

interface OfVault {
  readonly vaultId: string;
}

interface OfScan extends OfVault {
  readonly scanId: number;
}

interface OfFinding extends OfVault {
  readonly findingId: number;
}

export type FindingTarget = { readonly datastoreGuid: string } | { readonly importAsNew: boolean };

interface ActiveScan {
  readonly cancelToken: ScanCancelToken;
  permissionDeniedCount: number;
  readonly ended: PromiseWithResolvers<void>;
}

/** By their numbers, which every vault counts from 1. */
interface ScansOfVault {
  readonly active: Map<number, ActiveScan>;
  /** How many folders could not be entered by those that have ended. */
  readonly retainedSkipCounts: Map<number, number>;
}

const NO_COUNTS = { scannedCount: 0, foundCount: 0 };
const NO_RESOLVER = "Source discovery: applySelection requires a datastore resolver";

/** Finds sources in the user's folders, and has those imported that the user chooses. */
export class SourceDiscoveryService {
  readonly #parts: SourceDiscoveryParts;
  readonly #logger: NamedLogger;
  readonly #ledger: SourceDiscoveryStore;
  readonly #now: () => number;
  readonly #scans = new Map<string, ScansOfVault>();
  readonly #takenUp = new Map<string, Promise<void>>();
  #applying: Promise<unknown> = Promise.resolve();

  constructor(parts: SourceDiscoveryParts) {
    this.#parts = parts;
    this.#logger = parts.logger ?? OTelLoggerFactory.getLogger("kestrune.features.source-discovery");
    this.#ledger = parts.ledger;
    this.#now = parts.now ?? Date.now;
  }

  /** Answers as soon as the scan has begun. */
  async startScan({
    vaultId,
    roots,
    options,
  }: OfVault & {
    readonly roots: readonly string[];
    readonly options?: DiscoveryScanOptions | undefined;
  }): Promise<{ readonly scanId: number }> {
    await this.#takeUp(vaultId);
    const resolveDeps = await this.#parts.createResolveDeps(vaultId);
    const { scanId } = await this.#ledger.createScan(vaultId, roots);
    const scans = this.#scansOf(vaultId);
    scans.retainedSkipCounts.clear();
    const cancelToken = new ScanCancelToken();
    const active = { cancelToken, permissionDeniedCount: 0, ended: Promise.withResolvers<void>() };
    scans.active.set(scanId, active);
    const ledger = this.#ledger;
    const emit = (eventName: string, payload: object) => this.#parts.emit(eventName, payload, vaultId);
    void this.#executeScan({
      scanId,
      vaultId,
      roots,
      knownPaths: resolveDeps.importedFiles.paths,
      options,
      cancelToken,
      emit,
      resolve: (source) => resolveFindingTarget(source, resolveDeps),
      onPermissionDenied: () => {
        active.permissionDeniedCount += 1;
      },
      ledger: {
        getProvenanceFastPath: (...source) => ledger.getProvenanceFastPath(...source),
        upsertFinding: (...finding) => ledger.upsertFinding(...finding),
        upsertProvenance: (...source) => ledger.upsertProvenance(...source),
        async updateScanProgress(vault, scan, counts) {
          await ledger.updateScanProgress(vault, scan, counts);
          emit(SourceDiscoveryEvents.SCAN_PROGRESS, { scanId, ...counts });
        },
      },
    });
    return { scanId };
  }

  /** The latest scan of a vault, also from before a restart. */
  async getLatestScan({ vaultId }: OfVault): Promise<{ readonly scanId: number } | null> {
    await this.#takeUp(vaultId);
    const scanId = await this.#ledger.getLatestScanId(vaultId);
    return scanId === null ? null : { scanId };
  }

  async getScanStatus({ vaultId, scanId }: OfScan): Promise<DiscoveryScanState> {
    await this.#takeUp(vaultId);
    const scan = await this.#ledger.getScan(vaultId, scanId);
    if (!scan) throw new Error(`Source discovery: scan ${scanId} not found`);
    const { active, retainedSkipCounts } = this.#scansOf(vaultId);
    const skippedRoots = active.get(scanId)?.permissionDeniedCount || retainedSkipCounts.get(scanId) || 0;
    return {
      status: scan.status,
      scannedCount: scan.scanned_count,
      foundCount: scan.found_count,
      rootPaths: readTexts(scan.root_paths),
      startedMs: scan.started_ms,
      endedMs: scan.ended_ms,
      ...(skippedRoots > 0 && { skippedRoots }),
    };
  }

  async getScanReport({ vaultId, scanId, ...request }: OfScan & ReportRequest): Promise<DiscoveryReport> {
    await this.#takeUp(vaultId);
    const report = await this.#ledger.getReport(vaultId, scanId, request);
    const isGoingOn = this.#scansOf(vaultId).active.has(scanId);
    if (isGoingOn || !(await this.#resolveAnew(vaultId, report.findings))) return report;
    return this.getScanReport({ vaultId, scanId, ...request });
  }

  /** Does nothing when the scan has ended. What it has found stays. */
  async cancelScan({ vaultId, scanId }: OfScan): Promise<void> {
    const active = this.#scansOf(vaultId).active.get(scanId);
    if (!active) return;
    active.cancelToken.cancel();
    this.#logger.info("Source discovery: scan cancellation requested", { scanId });
  }

  async applySelection({
    vaultId,
    scanId,
    selections,
    onDriftImportNew,
  }: OfScan & {
    readonly selections: readonly number[];
    readonly onDriftImportNew?: boolean | undefined;
  }): Promise<AppliedSelection> {
    const { dispatchBoundary: boundary, resolveDatastore } = this.#parts;
    if (!boundary) throw new Error("Source discovery: applySelection requires a dispatch boundary");
    if (!resolveDatastore) throw new Error(NO_RESOLVER);
    await this.#takeUp(vaultId);
    // Somebody who asks twice wants everything once.
    const applied = this.#applying.then(async () => {
      await this.#resolveAnew(vaultId, await this.#ledger.getFindingsByIds(vaultId, scanId, selections));
      return applyDiscoverySelection({
        ...this.#describe(vaultId),
        scanId,
        selections,
        onDriftImportNew,
        boundary,
        givenNames: new Set(),
        isNameTaken: async (name) => (await this.#parts.isNameTaken?.(vaultId, name)) ?? false,
        resolveDatastore: (guid) => resolveDatastore(vaultId, guid),
      });
    });
    this.#applying = applied.catch(() => undefined);
    const { dispatched, skipped, failed } = await applied;
    return { dispatched, skipped, ...(failed > 0 && { failed }) };
  }

  /** For a file that its datastore holds already. Doesn't wait for the import. */
  async updateFinding({ vaultId, findingId }: OfFinding): Promise<{ readonly importId: string }> {
    const { dispatchBoundary: boundary, resolveDatastore } = this.#parts;
    if (!boundary) throw new Error("Source discovery: updateFinding requires a dispatch boundary");
    if (!resolveDatastore) throw new Error(NO_RESOLVER);
    const finding = await this.#getFinding(vaultId, findingId);
    return updateFoundFile(
      { ...this.#describe(vaultId), boundary, resolveDatastore: (guid) => resolveDatastore(vaultId, guid) },
      finding,
    );
  }

  async listDatastoreCandidates({ vaultId, findingId }: OfFinding): Promise<DatastoreCandidate[]> {
    await this.#takeUp(vaultId);
    const finding = await this.#ledger.getFindingById(vaultId, findingId);
    if (!finding) return [];
    const { findDatastoresByDatasource } = this.#parts;
    if (!findDatastoresByDatasource) {
      throw new Error("Source discovery: listDatastoreCandidates requires a datasource candidate lister");
    }
    const datastores = await findDatastoresByDatasource(vaultId, finding.datasource);
    const isSuggested = (guid: string) => guid === finding.target_datastore_guid;
    return datastores.map(({ guid, name }) => ({ guid, name, suggested: isSuggested(guid) }));
  }

  async setFindingTarget({
    vaultId,
    findingId,
    target,
  }: OfFinding & { readonly target: FindingTarget }): Promise<void> {
    const { state } = await this.#getFinding(vaultId, findingId);
    if ("importAsNew" in target) {
      await this.#ledger.setFindingTarget(vaultId, findingId, { guid: null, name: null, state: "new" });
      return;
    }
    if (!this.#parts.resolveDatastore) throw new Error(NO_RESOLVER);
    const { datastoreGuid } = target;
    const datastore = await this.#parts.resolveDatastore(vaultId, datastoreGuid);
    if (!datastore) throw new Error(`Source discovery: target datastore ${datastoreGuid} no longer exists`);
    const { guid, name } = datastore;
    await this.#ledger.setFindingTarget(vaultId, findingId, {
      guid,
      name,
      ...(state === "choose" && { state: "update" }),
    });
  }

  async setFindingIgnored({
    vaultId,
    findingId,
    ignored,
  }: OfFinding & { readonly ignored: boolean }): Promise<void> {
    const { source_path: sourcePath } = await this.#getFinding(vaultId, findingId);
    await this.#ledger.setIgnored(vaultId, sourcePath, ignored);
  }

  /** Ends all scans. */
  async shutdown(): Promise<void> {
    const scans = [...this.#scans.values()].flatMap(({ active }) => [...active.values()]);
    for (const { cancelToken } of scans) cancelToken.cancel();
    await Promise.all(scans.map(({ ended }) => ended.promise));
  }

  /** Tells whether any of them is new no more. The window then reads the other groups again, too. */
  async #resolveAnew(vaultId: string, findings: readonly DiscoveryFinding[]): Promise<boolean> {
    const createDeps = () => this.#parts.createResolveDeps(vaultId);
    const known = await resolveAnew(vaultId, findings, this.#ledger, createDeps);
    for (const { scan_id: scanId, _id: findingId } of known) {
      this.#parts.emit(SourceDiscoveryEvents.FINDING_UPDATED, { scanId, findingId }, vaultId);
    }
    return known.length > 0;
  }

  async #executeScan(scan: ThreadedScan): Promise<void> {
    const { vaultId, scanId, emit } = scan;
    const { runScan = scanInThread } = this.#parts;
    const { active, retainedSkipCounts } = this.#scansOf(vaultId);
    try {
      const { cancelled, scannedCount, foundCount, permissionDeniedCount, cappedAt } = await runScan(scan);
      if (permissionDeniedCount > 0) retainedSkipCounts.set(scanId, permissionDeniedCount);
      const counts = { scannedCount, foundCount };
      await this.#ledger.finishScan(vaultId, scanId, cancelled ? "cancelled" : "completed", counts);
      const { SCAN_CANCELLED, SCAN_COMPLETED } = SourceDiscoveryEvents;
      const end = { scanId, ...counts, ...(cappedAt !== undefined && { cappedAt }) };
      emit(cancelled ? SCAN_CANCELLED : SCAN_COMPLETED, end);
    } catch (error) {
      await this.#failScan(scan, messageOf(error));
    }
    const { permissionDeniedCount = 0, ended } = active.get(scanId) ?? {};
    if (permissionDeniedCount > 0 && !retainedSkipCounts.has(scanId)) {
      retainedSkipCounts.set(scanId, permissionDeniedCount);
    }
    active.delete(scanId);
    ended?.resolve();
  }

  async #failScan({ vaultId, scanId, emit }: ThreadedScan, error: string): Promise<void> {
    this.#logger.error("Source discovery: scan failed", { scanId, error });
    try {
      await this.#ledger.finishScan(vaultId, scanId, "failed", NO_COUNTS);
    } catch (failure) {
      const details = { scanId, error: messageOf(failure) };
      this.#logger.error("Source discovery: failed to mark scan failed", details);
    }
    emit(SourceDiscoveryEvents.SCAN_FAILED, { scanId, error });
  }

  #scansOf(vaultId: string): ScansOfVault {
    const id = toVaultId(vaultId);
    const scans = this.#scans.get(id) ?? { active: new Map(), retainedSkipCounts: new Map() };
    this.#scans.set(id, scans);
    return scans;
  }

  async #getFinding(vaultId: string, findingId: number): Promise<DiscoveryFinding> {
    await this.#takeUp(vaultId);
    const finding = await this.#ledger.getFindingById(vaultId, findingId);
    if (!finding) throw new Error(`Source discovery: finding ${findingId} not found`);
    return finding;
  }

  /** Before anything else is done with a vault, what the last end of the application has cut off is settled. */
  #takeUp(vaultId: string): Promise<void> {
    const id = toVaultId(vaultId);
    const known = this.#takenUp.get(id);
    if (known) return known;
    const takenUp = settleInterrupted({
      ...this.#describe(vaultId),
      isDatastoreActive: async (guid) => Boolean(await this.#parts.resolveDatastore?.(vaultId, guid)),
    });
    this.#takenUp.set(id, takenUp);
    takenUp.catch(() => this.#takenUp.delete(id));
    return takenUp;
  }

  #describe(vaultId: string) {
    return {
      vaultId,
      ledger: this.#ledger,
      logger: this.#logger,
      now: this.#now,
      emit: (eventName: string, payload: object) => this.#parts.emit(eventName, payload, vaultId),
    };
  }
}

/** None when they can't be read. */
function readTexts(json: string): string[] {
  try {
    const value: unknown = JSON.parse(json);
    return Array.isArray(value) ? value.filter((each) => typeof each === "string") : [];
  } catch {
    return [];
  }
}

import { basename } from "node:path";
import type {
  DiscoveryFinding,
  DiscoveryReport,
  DiscoveryScanStatus,
  FindingApplyStatus,
  FindingState,
  ReportedFinding,
} from "../../../../../shared/source-discovery/discovery-report.ts";
import type { NamedLogger } from "../../../core/logging/named-logger.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import type { ExecutionContext } from "../../../database/context/execution-context.ts";
import type { DatabaseInfrastructure } from "../../../database/database-infrastructure.ts";
import { readInThread } from "../../../database/queries/read-in-thread.ts";
import { openUserVault, type UserVault } from "../../../database/vault/open-user-vault.ts";
import { stripVaultPrefix, toVaultId } from "../../../database/vault-names.ts";
import { hasErrorCode } from "../../../libs/has-error-code.ts";
import { computeCounts, type ReportRequest, readFindings, readReport } from "./discovery-report-queries.ts";
import type {
  DiscoveryScanRow,
  ImportedFolder,
  ImportedSource,
  KeptFile,
  KnownFile,
  ObservedFinding,
  ObservedSource,
  ScanCounts,
  SourceProvenance,
} from "./discovery-rows.ts";
import { ImportedFiles } from "./imported-files.ts";
import { readKeptFiles } from "./read-kept-files.ts";

export interface SourceDiscoveryStoreParts {
  readonly logger: NamedLogger;
  readonly contextService: {
    getActiveUserContext(preferredVaultId?: string): Promise<ExecutionContext | undefined>;
  };
  readonly dbInfra: DatabaseInfrastructure;
}

const PROVENANCE = `
  SELECT source_path AS sourcePath, datastore_guid AS datastoreGuid, imported_sha256 AS importedSha256
  FROM discovery_provenance`;

/** An entry may have come from several. */
const FIND_FILES_OF_ENTRIES = `
  SELECT DISTINCT file.value AS name
  FROM datastore JOIN block ON block.datastore = datastore._id AND is_entry = 1,
    json_each(iif(json_valid(block.metadata), block.metadata, '{}'), '$.sourceFile') AS file
  WHERE datastore.guid = ?`;

const FIND_LAST_IMPORT = `
  SELECT max(event.ctime) AS time
  FROM (
    SELECT event_id, datastore_guid FROM event_import UNION ALL SELECT event_id, datastore_guid FROM event_update
  ) JOIN event ON event._id = event_id
  WHERE datastore_guid = ?`;

/** Keeps what scans found, and where each file's content went that was ever found. Nothing is deleted. */
export class SourceDiscoveryStore {
  readonly #parts: SourceDiscoveryStoreParts;

  constructor(parts: SourceDiscoveryStoreParts) {
    this.#parts = parts;
  }

  async createScan(vaultId: string, roots: readonly string[]): Promise<{ readonly scanId: number }> {
    const { lastInsertRowid } = await this.#run(
      vaultId,
      "INSERT INTO discovery_scan (root_paths, status, started_ms) VALUES (?, 'scanning', ?)",
      JSON.stringify(roots),
      Date.now(),
    );
    const scanId = Number(lastInsertRowid);
    if (!scanId) throw new Error("Source discovery: failed to create scan row");
    return { scanId };
  }

  async updateScanProgress(vaultId: string, scanId: number, counts: ScanCounts): Promise<void> {
    const sql = "UPDATE discovery_scan SET scanned_count = ?, found_count = ? WHERE _id = ?";
    await this.#run(vaultId, sql, counts.scannedCount, counts.foundCount, scanId);
  }

  async finishScan(
    vaultId: string,
    scanId: number,
    status: Exclude<DiscoveryScanStatus, "scanning">,
    { scannedCount, foundCount }: ScanCounts,
  ): Promise<void> {
    await this.#run(
      vaultId,
      "UPDATE discovery_scan SET status = ?, scanned_count = ?, found_count = ?, ended_ms = ? WHERE _id = ?",
      status,
      scannedCount,
      foundCount,
      Date.now(),
      scanId,
    );
  }

  /** For those that an end of the application has cut off. Their findings and counts stay. */
  async failInterruptedScans(vaultId: string): Promise<number> {
    const sql = "UPDATE discovery_scan SET status = 'failed', ended_ms = ? WHERE status = 'scanning'";
    const { changes } = await this.#run(vaultId, sql, Date.now());
    if (changes > 0)
      this.#parts.logger.info("Source discovery: interrupted scans closed", { vaultId, changes });
    return changes;
  }

  async getScan(vaultId: string, scanId: number): Promise<DiscoveryScanRow | null> {
    return this.#find<DiscoveryScanRow>(vaultId, "SELECT * FROM discovery_scan WHERE _id = ?", scanId);
  }

  async getLatestScanId(vaultId: string): Promise<number | null> {
    const latest = await this.#find<{ id: number | null }>(
      vaultId,
      "SELECT max(_id) AS id FROM discovery_scan",
    );
    return latest?.id ?? null;
  }

  /** What was imported, and what is ignored, outlives every later sighting. */
  async upsertProvenance(vaultId: string, source: ObservedSource): Promise<void> {
    await this.#run(
      vaultId,
      `INSERT INTO discovery_provenance
         (source_path, content_sha256, datasource, size_bytes, mtime_ms, detection_confidence, first_seen_ms, last_seen_ms)
       VALUES (@source_path, @content_sha256, @datasource, @size_bytes, @mtime_ms, @detection_confidence,
         @first_seen_ms, @last_seen_ms)
       ON CONFLICT (source_path) DO UPDATE SET
         content_sha256 = excluded.content_sha256, datasource = excluded.datasource,
         size_bytes = excluded.size_bytes, mtime_ms = excluded.mtime_ms,
         detection_confidence = excluded.detection_confidence, last_seen_ms = excluded.last_seen_ms`,
      source,
    );
  }

  async finalizeImportedProvenance(vaultId: string, source: ImportedSource): Promise<void> {
    const row = {
      datasource: "",
      sizeBytes: 0,
      mtimeMs: 0,
      detectionConfidence: "possible",
      now: Date.now(),
      contentSha256: source.importedSha256,
      ...source,
    };
    await this.#run(
      vaultId,
      `INSERT INTO discovery_provenance
         (source_path, content_sha256, datasource, datastore_guid, imported_sha256, imported_at_ms, size_bytes, mtime_ms,
          detection_confidence, first_seen_ms, last_seen_ms)
       VALUES (@sourcePath, @contentSha256, @datasource, @datastoreGuid, @importedSha256, @importedAtMs, @sizeBytes,
         @mtimeMs, @detectionConfidence, @now, @now)
       ON CONFLICT (source_path) DO UPDATE SET
         datastore_guid = excluded.datastore_guid, imported_sha256 = excluded.imported_sha256,
         imported_at_ms = excluded.imported_at_ms, last_seen_ms = excluded.last_seen_ms`,
      row,
    );
  }

  async getProvenanceByPath(vaultId: string, sourcePath: string): Promise<SourceProvenance | null> {
    return this.#find<SourceProvenance>(vaultId, `${PROVENANCE} WHERE source_path = ?`, sourcePath);
  }

  async getImportedProvenanceByHash(vaultId: string, contentSha256: string): Promise<SourceProvenance[]> {
    const sql = `${PROVENANCE} WHERE content_sha256 = ?`;
    return this.#read(vaultId, (vault) => vault.all<SourceProvenance>(sql, contentSha256));
  }

  async getProvenanceFastPath(vaultId: string, sourcePath: string): Promise<KnownFile | null> {
    const sql = `
      SELECT size_bytes AS size, mtime_ms AS mtimeMs, content_sha256 AS sha256
      FROM discovery_provenance WHERE source_path = ?`;
    return this.#find<KnownFile>(vaultId, sql, sourcePath);
  }

  readImportedFiles(vaultId: string): Promise<ImportedFiles> {
    return this.#read(vaultId, (vault) => new ImportedFiles(vault));
  }

  async readImportedFolder(vaultId: string, datastoreGuid: string): Promise<ImportedFolder> {
    const vault = (await this.#open(vaultId)).connect();
    const files = await readInThread<{ name: unknown }>(vault, FIND_FILES_OF_ENTRIES, datastoreGuid);
    const [last] = await readInThread<{ time: number | null }>(vault, FIND_LAST_IMPORT, datastoreGuid);
    return {
      fileNames: new Set(files.map(({ name }) => basename(String(name)))),
      importedAt: last?.time ?? 0,
    };
  }

  async readKeptFiles(vaultId: string, datastoreGuid: string): Promise<readonly KeptFile[]> {
    return readKeptFiles(await this.#open(vaultId), datastoreGuid);
  }

  async setIgnored(vaultId: string, sourcePath: string, ignored: boolean): Promise<void> {
    const sql = "UPDATE discovery_provenance SET ignored_at_ms = ? WHERE source_path = ?";
    const { changes } = await this.#run(vaultId, sql, ignored ? Date.now() : null, sourcePath);
    if (changes > 0) return;
    throw new Error(`Source discovery: no provenance row for source ${sourcePath} — cannot set ignore`);
  }

  /** Leaves alone what has become of the finding's import. */
  async upsertFinding(vaultId: string, finding: ObservedFinding): Promise<void> {
    await this.#run(
      vaultId,
      `INSERT INTO discovery_finding
         (scan_id, source_path, datasource, state, content_sha256, size_bytes, mtime_ms, target_datastore_guid,
          target_datastore_name, match_method, confidence)
       VALUES (@scan_id, @source_path, @datasource, @state, @content_sha256, @size_bytes, @mtime_ms,
         @target_datastore_guid, @target_datastore_name, @match_method, @confidence)
       ON CONFLICT (scan_id, source_path) DO UPDATE SET
         datasource = excluded.datasource, state = excluded.state, content_sha256 = excluded.content_sha256,
         size_bytes = excluded.size_bytes, mtime_ms = excluded.mtime_ms,
         target_datastore_guid = excluded.target_datastore_guid,
         target_datastore_name = excluded.target_datastore_name,
         match_method = excluded.match_method, confidence = excluded.confidence`,
      finding,
    );
  }

  async getReport(vaultId: string, scanId: number, request: ReportRequest = {}): Promise<DiscoveryReport> {
    return this.#read(vaultId, (vault) => readReport(vault, scanId, request));
  }

  computeCounts(vault: QueryConnection, scanId: number): DiscoveryReport["counts"] {
    return computeCounts(vault, scanId);
  }

  async getFindingsByIds(
    vaultId: string,
    scanId: number,
    ids: readonly number[],
  ): Promise<ReportedFinding[]> {
    return ids.length === 0 ? [] : this.#read(vaultId, (vault) => readFindings(vault, scanId, ids));
  }

  async getFindingById(vaultId: string, findingId: number): Promise<DiscoveryFinding | null> {
    return this.#find<DiscoveryFinding>(vaultId, "SELECT * FROM discovery_finding WHERE _id = ?", findingId);
  }

  /** Those whose import is said to wait or to run. */
  async getUnsettledFindings(vaultId: string): Promise<DiscoveryFinding[]> {
    const sql = "SELECT * FROM discovery_finding WHERE apply_status IN ('queued', 'importing') ORDER BY _id";
    return this.#read(vaultId, (vault) => vault.all<DiscoveryFinding>(sql));
  }

  async setFindingTarget(
    vaultId: string,
    findingId: number,
    target: { readonly guid: string | null; readonly name: string | null; readonly state?: FindingState },
  ): Promise<void> {
    await this.#run(
      vaultId,
      `UPDATE discovery_finding
       SET target_datastore_guid = ?, target_datastore_name = ?, state = ifnull(?, state) WHERE _id = ?`,
      target.guid,
      target.name,
      target.state ?? null,
      findingId,
    );
  }

  async setFindingApplyStatus(
    vaultId: string,
    findingId: number,
    status: FindingApplyStatus,
    { applyImportId, error }: { readonly applyImportId?: string; readonly error?: string } = {},
  ): Promise<void> {
    await this.#run(
      vaultId,
      `UPDATE discovery_finding
       SET apply_status = ?, apply_import_id = ifnull(?, apply_import_id), error = ifnull(?, error) WHERE _id = ?`,
      status,
      applyImportId ?? null,
      error ?? null,
      findingId,
    );
  }

  async #run(vaultId: string, sql: string, ...parameters: unknown[]) {
    return (await this.#open(vaultId)).write((vault) => vault.run(sql, ...parameters));
  }

  #find<Row>(vaultId: string, sql: string, ...parameters: unknown[]): Promise<Row | null> {
    return this.#read(vaultId, (vault) => vault.get<Row>(sql, ...parameters) ?? null);
  }

  async #read<Result>(vaultId: string, read: (vault: QueryConnection) => Result): Promise<Result> {
    return read((await this.#open(vaultId)).connect());
  }

  async #open(vaultId: string): Promise<UserVault> {
    if (!(await this.#parts.contextService.getActiveUserContext(toVaultId(vaultId)))) {
      throw new Error("Source discovery: no active user context");
    }
    try {
      return await openUserVault(vaultId, this.#parts);
    } catch (error) {
      if (!hasErrorCode(error, "VAULT_ACCESS_DENIED")) throw error;
      const message = `Source discovery: no access to vault ${stripVaultPrefix(vaultId)}`;
      throw new Error(message, { cause: error });
    }
  }
}

import { randomUUID } from "node:crypto";
import { join, resolve } from "node:path";
import { formatBytes } from "../../../../../shared/format-bytes.ts";
import type { DeletionConsent } from "../../../../../shared/imports/deletion-consent.ts";
import type { ImportAcknowledgment } from "../../../../../shared/imports/import-acknowledgment.ts";
import type {
  ImportInput,
  ImportSource,
  ImportSourceFile,
} from "../../../../../shared/imports/import-input.ts";
import type { NamedLogger } from "../../../core/logging/named-logger.ts";
import { fromSystemPath } from "../../../filesystem/worker/system-path.ts";
import { messageOf } from "../../../libs/message-of.ts";
import { findArchive } from "../archives/find-archive.ts";
import { IMPORT_SIZE_LIMIT_BYTES, isLimitless } from "../shared/size-limit.ts";
import type { ActiveImport, BeforeWork } from "./active-import.ts";
import type { ActiveImports } from "./active-imports.ts";
import type { ImportDispatcher, ImportLimits } from "./import-dispatcher.ts";
import { ImportInputSchema } from "./import-input-schema.ts";
import { referencedPathOf, sourceFilesOf, validateFileSizes } from "./import-source.ts";
import { type ImportVault, openImportVault } from "./import-vaults.ts";
import { inSlices } from "./in-slices.ts";
import { findBatchObstacle, type PerFileBatches } from "./per-file-batches.ts";
import { PermissionManager } from "./permission-manager.ts";
import { checkDatastoreDatasourceBinding } from "./schedules/datastore-binding.ts";
import { describeTarget, findTargetDatastore, type TargetDatastore } from "./target-datastore.ts";
import { UserPathValidator } from "./user-path-validator.ts";
import { validateFdaAccess } from "./validate-fda-access.ts";

export interface ImportIntakeParts {
  readonly logger: NamedLogger;
  readonly imports: ActiveImports;
  readonly limits: ImportLimits;
  readonly dispatcher: Pick<ImportDispatcher, "dispatchSingleImport">;
  readonly batches: Pick<PerFileBatches, "start">;
  /** The application's own copies of sources lie there. */
  readonly tempDir: string;
}

export interface ImportStartOptions {
  readonly consent?: DeletionConsent | undefined;
  readonly isFromForm?: boolean | undefined;
  /** Only for single imports. */
  readonly beforeWork?: BeforeWork | undefined;
}

/** Checks what somebody wants to have imported, and has it done. */
export class ImportIntake {
  readonly #parts: ImportIntakeParts;

  constructor(parts: ImportIntakeParts) {
    this.#parts = parts;
  }

  /** Answers as soon as the import is on its way, or why it is not. */
  async handleStartImport(
    request: unknown,
    { consent, isFromForm = false, beforeWork }: ImportStartOptions = {},
  ): Promise<ImportAcknowledgment> {
    const importId = randomUUID();
    try {
      const input = { ...validate(request), isFromForm };
      if (input.datastoreMode === "per-file" && input.source.type === "files") {
        return await this.handlePerFileBatchImport(importId, input);
      }
      await this.#requireReadableSource(input);
      const vault = await openImportVault(input.vaultId);
      const source = await this.#grantSource(vault, input);
      const target = findTarget(vault, input);
      const order = { ...input, ...target, ...consent, source, vaultId: vault.id };
      return this.#parts.dispatcher.dispatchSingleImport(importId, order, beforeWork);
    } catch (error) {
      return this.#refuse(importId, error);
    }
  }

  async handlePerFileBatchImport(batchId: string, input: ImportInput): Promise<ImportAcknowledgment> {
    const { logger, batches } = this.#parts;
    const obstacle = findBatchObstacle(input, sourceFilesOf(input.source));
    if (obstacle) throw new Error(obstacle);
    await this.#requireReadableSource(input);
    this.#requireRoomForBatch(sourceFilesOf(input.source).length);
    if (!input.datasourceName) {
      const message = "Batch import rejected: datasource name is missing from input.";
      logger.error(message, { batchId });
      throw new Error(message);
    }
    const vault = await openImportVault(input.vaultId);
    const source = await this.#grantSource(vault, input);
    return batches.start(batchId, { ...input, vaultId: vault.id }, sourceFilesOf(source));
  }

  async #requireReadableSource(input: ImportInput): Promise<void> {
    const { source, forceReparse, datasourceName, metadata } = input;
    // To parse a datastore anew takes what the vault has.
    const missingAccess = forceReparse ? null : await validateFdaAccess(input);
    if (missingAccess) throw new Error(missingAccess);
    const isUnpacked = metadata?.originalSourceUri !== undefined;
    const measured = isUnpacked && isLimitless(datasourceName) ? [] : sourceFilesOf(source);
    const tooLarge = await validateFileSizes(measured, this.#parts.logger);
    if (tooLarge.length > 0) {
      const limit = formatBytes(IMPORT_SIZE_LIMIT_BYTES);
      throw new Error(`Files larger than ${limit} can't be imported: ${tooLarge.join(", ")}`);
    }
  }

  #requireRoomForBatch(fileCount: number): void {
    const { imports, limits } = this.#parts;
    if (imports.queue.size + fileCount <= limits.maxQueuedImports) return;
    const count = imports.runningCount + imports.queue.size;
    const max = limits.maxConcurrentImports + limits.maxQueuedImports;
    throw new Error(
      `Cannot start batch of ${fileCount} imports — queue is full (${count} active/queued, max ${max}).`,
    );
  }

  /** The source with the paths for which the user's wish counts as permission. Automation reads what it was set to. */
  async #grantSource(vault: ImportVault, { importType, source }: ImportInput): Promise<ImportSource> {
    if (importType === "auto") return source;
    const grant = (path: string): string => {
      const physicalPath = resolve(path.startsWith("system://") ? fromSystemPath(path) : path);
      if (UserPathValidator.isPathWithinScope(physicalPath, this.#parts.tempDir, true)) return physicalPath;
      const { zipPath, member } = findArchive(physicalPath) ?? { zipPath: physicalPath, member: "" };
      const { scopes } = PermissionManager.grantUserImportPermissions(vault.id, zipPath);
      return join(fromSystemPath(scopes[0]!.basePath), member);
    };
    switch (source.type) {
      case "file":
      case "directory":
        return { ...source, path: grant(source.path) };
      case "files": {
        const files: ImportSourceFile[] = [];
        await inSlices(source.files, (file) => files.push({ ...file, path: grant(file.path) }));
        return { ...source, files };
      }
      case "data": {
        const path = referencedPathOf(source);
        return path ? { ...source, data: { ...(source.data as object), path: grant(path) } } : source;
      }
    }
  }

  #refuse(importId: string, error: unknown): ImportAcknowledgment {
    const message = messageOf(error);
    this.#parts.logger.warn("Import refused", { importId, reason: message });
    return { accepted: false, importId, message };
  }
}

function validate(request: unknown): ImportInput {
  const { success, data, error } = ImportInputSchema.safeParse(request);
  if (success) return data;
  const issues = error.issues.map(({ path, message }) => [...path, message].join(": "));
  throw new Error(`Import request validation failed: ${issues.join(", ")}`);
}

/** What the request leaves out about the datastore that it names. */
function findTarget(vault: ImportVault, input: ImportInput): Partial<ActiveImport["input"]> {
  const { datastoreId: guid, datasourceName, datastoreName, forceReparse, regionScope } = input;
  if (!guid) {
    if (forceReparse || regionScope) throw new Error("The request does not name a datastore.");
    if (!datastoreName.trim()) throw new Error("The new datastore needs a name.");
    return {};
  }
  const datastore = findTargetDatastore(vault, guid);
  // The documents of a project are read from a folder.
  if (!forceReparse && !regionScope) requireSameKind(datastore, datasourceName);
  return {
    ...describeTarget(datastore, input),
    datasourceName: (forceReparse && datastore.datasourceName) || datasourceName,
  };
}

/** Another importer knows none of the entries, and would bring them all a second time. */
function requireSameKind(datastore: TargetDatastore, expectedDatasourceName: string): void {
  const { guid: datastoreId, datasourceName: sourceDomain } = datastore;
  const binding = checkDatastoreDatasourceBinding({
    datastoreId,
    datastore: { sourceDomain },
    expectedDatasourceName,
  });
  if (!binding.valid) throw new Error(binding.message);
}

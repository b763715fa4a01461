import { randomUUID } from "node:crypto";
import { stat } from "node:fs/promises";
import type { ImportAcknowledgment } from "../../../../../../shared/imports/import-acknowledgment.ts";
import type { ImportTrigger } from "../../../../../../shared/imports/import-events.ts";
import type { ImportInput, ImportSource } from "../../../../../../shared/imports/import-input.ts";
import {
  type RetryInterruptedImportResult,
  RetryInterruptedRequestSchema,
} from "../../../../../../shared/imports/retry-interrupted.ts";
import type { NamedLogger } from "../../../../core/logging/named-logger.ts";
import { writeWithoutStalling } from "../../../../database/write-without-stalling.ts";
import { hasErrorCode } from "../../../../libs/has-error-code.ts";
import { messageOf } from "../../../../libs/message-of.ts";
import { createQueryBuilderDatastoreMetadataKv } from "../../../../services/datastore/datastore-metadata-kv.ts";
import { readRecoverySource } from "../../pipeline/recovery-source.ts";
import type { ActiveImports } from "../active-imports.ts";
import type { ImportDispatcher } from "../import-dispatcher.ts";
import { type ImportVault, openImportVault } from "../import-vaults.ts";
import type { DatastoreReprocessor } from "../reprocess/datastore-reprocessor.ts";
import { recoverInThread } from "./recover-in-thread.ts";
import { RecoveryMetadataKey } from "./recovery-metadata.ts";
import { type InterruptedDatastore, runRetryOrchestration } from "./run-retry-orchestration.ts";

export interface InterruptedImportRetriesParts {
  readonly logger: NamedLogger;
  readonly imports: Pick<ActiveImports, "findActiveImportForDatastore">;
  readonly dispatcher: Pick<ImportDispatcher, "dispatchSingleImport">;
  readonly reprocessor: Pick<DatastoreReprocessor, "handleReprocess">;
  /** Has the window read the vault's datastores again. */
  readonly announceChange: (vaultId: string, datastoreId: number) => void;
}

/** Starts first imports once more that came to no end, each into the datastore that it had begun to fill. */
export class InterruptedImportRetries {
  readonly #parts: InterruptedImportRetriesParts;
  readonly #underWay = new Set<string>();

  constructor(parts: InterruptedImportRetriesParts) {
    this.#parts = parts;
  }

  async handleRetryInterrupted(request: unknown): Promise<RetryInterruptedImportResult> {
    const { data, error } = RetryInterruptedRequestSchema.safeParse(request);
    if (data) return this.retryInterruptedImport(data.datastoreGuid, { triggeredBy: data.triggeredBy });
    const issues = error.issues.map(({ message }) => message).join(", ");
    return { ok: false, reason: "bad_request", message: `Retry-interrupted validation failed: ${issues}` };
  }

  /** Never fails. */
  async retryInterruptedImport(
    datastoreGuid: string,
    { triggeredBy }: { readonly triggeredBy: ImportTrigger },
  ): Promise<RetryInterruptedImportResult> {
    const { imports } = this.#parts;
    // The datastore of an import that goes on looks the same as one that was left.
    if (this.#underWay.has(datastoreGuid) || imports.findActiveImportForDatastore(datastoreGuid)) {
      return { ok: false, reason: "not_interrupted", message: "The import is already under way." };
    }
    this.#underWay.add(datastoreGuid);
    try {
      return await this.#retry(datastoreGuid, triggeredBy);
    } finally {
      this.#underWay.delete(datastoreGuid);
    }
  }

  async #retry(datastoreGuid: string, triggeredBy: ImportTrigger): Promise<RetryInterruptedImportResult> {
    const { logger, announceChange } = this.#parts;
    let vault: ImportVault;
    try {
      vault = await openImportVault();
    } catch (error) {
      const message = messageOf(error);
      const isNoneActive = hasErrorCode(error, "NO_ACTIVE_VAULT");
      const event = isNoneActive ? "no active vault" : "vault resolution failed";
      logger.debug(`retryInterruptedImport: ${event}`, { datastoreGuid, error: message });
      return { ok: false, reason: "not_found", message };
    }
    const preparation = await runRetryOrchestration({
      vault,
      datastoreGuid,
      triggeredBy,
      logger,
      recover: () => recoverInThread(vault, datastoreGuid),
    });
    if (!preparation.ok) return preparation;
    const { datastore, retryCount } = preparation;
    announceChange(vault.id, datastore.id);

    const answer = await this.dispatchRetryImport(vault, datastore, triggeredBy, retryCount).catch(
      (error) => ({ accepted: false as const, message: messageOf(error) }),
    );
    if (!answer.accepted) {
      const { message } = answer;
      this.#log("warn", "dispatch_failed", { datastoreGuid, retryCount, message });
      return { ok: false, reason: "dispatch_failed", message };
    }
    const { importId } = answer;
    this.#log("info", "dispatched", { datastoreGuid, importId, retryCount, triggeredBy });
    await this.#rememberImport(vault, datastore, importId);
    return { ok: true, importId };
  }

  async dispatchRetryImport(
    vault: ImportVault,
    datastore: InterruptedDatastore,
    triggeredBy: ImportTrigger,
    retryCount: number,
  ): Promise<ImportAcknowledgment> {
    const { dispatcher, reprocessor } = this.#parts;
    const { id, guid, name, sourceUri } = datastore;
    // The very request of the first import, as far as it is known.
    const noted = readRecoverySource(createQueryBuilderDatastoreMetadataKv(vault.connect()), id);
    const { leftOut, ...known } = noted ?? {};
    if (!sourceUri && !noted) return reprocessor.handleReprocess({ datastoreId: guid }, { triggeredBy });
    const input = { ...(await buildRetryImportInputFromRow(datastore, triggeredBy, retryCount)), ...known };
    const { datasourceName, source } = input;
    const details = { datastoreGuid: guid, sourceType: source.type, datasourceName, triggeredBy, retryCount };
    this.#log("info", "reconstruct_from_row", details);
    return dispatcher.dispatchSingleImport(randomUUID(), {
      ...input,
      vaultId: vault.id,
      metadata: {
        ...input.metadata,
        ...(leftOut && { leftOut }),
        resolvedDatastoreNumericId: id,
        resolvedDatastoreGuid: guid,
        resolvedDatastoreName: name,
      },
    });
  }

  async #rememberImport(vault: ImportVault, { id, guid }: InterruptedDatastore, importId: string) {
    try {
      await writeWithoutStalling(vault.connect, (connection) => {
        const metadata = createQueryBuilderDatastoreMetadataKv(connection);
        metadata.write(id, RecoveryMetadataKey.LAST_RETRY_IMPORT_ID, importId);
      });
    } catch (error) {
      const details = { datastoreGuid: guid, importId, error: messageOf(error) };
      this.#log("warn", "last_retry_import_id_write_failed", details);
    }
  }

  #log(level: "info" | "warn", event: string, details: object): void {
    const metric = `recovery.retry.${event}`;
    this.#parts.logger[level](metric, { metric, ...details });
  }
}

export async function buildRetryImportInputFromRow(
  { guid, name, description, sourceUri, sourceDomain }: InterruptedDatastore,
  triggeredBy: ImportTrigger,
  retryCount: number,
): Promise<ImportInput> {
  return {
    datastoreName: name,
    datastoreDescription: description ?? "",
    datasourceName: sourceDomain,
    importType: "manual",
    datastoreId: guid,
    source: await describeSource(sourceUri ?? ""),
    metadata: { trigger: "retry-interrupted", triggeredBy, retryCount },
  };
}

async function describeSource(path: string): Promise<ImportSource> {
  const isFolder = await stat(path).then(
    (entry) => entry.isDirectory(),
    () => false,
  );
  if (isFolder) return { type: "directory", path };
  return { type: "file", path, name: path.split(/[/\\]/).at(-1) ?? "", size: 0, mimeType: "" };
}

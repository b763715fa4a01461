import { randomUUID } from "node:crypto";
import { rm } from "node:fs/promises";
import type { DeletionConsent } from "../../../../../../shared/imports/deletion-consent.ts";
import type { ImportAcknowledgment } from "../../../../../../shared/imports/import-acknowledgment.ts";
import type { ImportTrigger } from "../../../../../../shared/imports/import-events.ts";
import type {
  ImportInput,
  ImportRequestMetadata,
  ImportSource,
} from "../../../../../../shared/imports/import-input.ts";
import {
  REPROCESS_IN_FLIGHT,
  type ReprocessRequest,
  ReprocessRequestSchema,
} from "../../../../../../shared/imports/reprocess.ts";
import type { NamedLogger } from "../../../../core/logging/named-logger.ts";
import { messageOf } from "../../../../libs/message-of.ts";
import { pathExists } from "../../../../libs/path-exists.ts";
import { normalizeSourceUri } from "../../../../services/datastore/normalize-source-uri.ts";
import { readOwedPackage } from "../../packages/owed-package.ts";
import type { SourceManifest } from "../../packages/source-manifest.ts";
import type { ImportPlugin } from "../../pipeline/import-plugin.ts";
import type { ActiveImports } from "../active-imports.ts";
import type { ImportIntake } from "../import-intake.ts";
import { datastoreFolder, type ImportVault, openImportVault } from "../import-vaults.ts";
import { recoverInThread } from "../recovery/recover-in-thread.ts";
import { runPackageTask } from "../run-package-task.ts";
import type { ExtractedSource } from "./extract-reprocess-source.ts";
import type { ReprocessFolders } from "./reprocess-folders.ts";
import { requireCurrentArchive } from "./require-current-archive.ts";
import { type ReprocessResolution, resolveReprocessSource } from "./resolve-reprocess-source.ts";

export interface DatastoreReprocessorParts {
  readonly logger: NamedLogger;
  readonly imports: Pick<ActiveImports, "findActiveImportForDatastore" | "get">;
  readonly intake: Pick<ImportIntake, "handleStartImport">;
  readonly folders: ReprocessFolders;
  /** Archived sources are copied into it. */
  readonly tempDir: string;
  readonly findPlugin: (datasourceName: string) => Promise<ImportPlugin | undefined>;
}

interface CopiedSource extends ExtractedSource {
  /** The number of the newest event that has read the source. */
  readonly sourceEventSequence: number;
  /** Whether it lacks files that its folder had. */
  readonly isPartial: boolean;
}

interface ReprocessOptions {
  /** Who wants the datastore imported again, when that is no ordinary wish of the user. */
  readonly triggeredBy?: ImportTrigger;
  readonly consent?: DeletionConsent | undefined;
}

interface Datastore {
  readonly id: number;
  readonly guid: string;
  readonly name: string;
  readonly sourceUri: string | null;
  readonly datasourceName: string;
}

/** Says why there is no import, in words for the user. */
class Refusal extends Error {
  readonly event: string;
  readonly details: object;

  constructor(event: string, message: string, details: object = {}) {
    super(message);
    this.event = event;
    this.details = details;
  }
}

/** Imports datastores again from what is known of their sources, without the user choosing these anew. */
export class DatastoreReprocessor {
  readonly #parts: DatastoreReprocessorParts;

  constructor(parts: DatastoreReprocessorParts) {
    this.#parts = parts;
  }

  /** Never fails. */
  async handleReprocess(request: unknown, options: ReprocessOptions = {}): Promise<ImportAcknowledgment> {
    const { logger, imports } = this.#parts;
    const importId = randomUUID();
    const { data, error } = ReprocessRequestSchema.safeParse(request);
    if (!data) {
      const issues = error.issues.map(({ message }) => message).join(", ");
      logger.error("handleReprocess rejected: validation failed", { importId, issues });
      return { accepted: false, importId, message: `Reprocess validation failed: ${issues}` };
    }
    const { datastoreId } = data;
    if (imports.findActiveImportForDatastore(datastoreId)) {
      logger.warn("handleReprocess rejected: same-datastore import in flight", { importId, datastoreId });
      const message = "Cannot reprocess: an import for this datastore is already in progress.";
      return { accepted: false, importId, message, errorCode: REPROCESS_IN_FLIGHT };
    }
    try {
      return await this.#reprocess(data, options);
    } catch (failure) {
      const [event, details] =
        failure instanceof Refusal
          ? [`handleReprocess rejected: ${failure.event}`, failure.details]
          : ["handleReprocess unexpected error", { error: failure }];
      logger.error(event, { importId, datastoreId, ...details });
      return { accepted: false, importId, message: `Reprocess failed: ${messageOf(failure)}` };
    }
  }

  async #reprocess(
    { datastoreId }: ReprocessRequest,
    { triggeredBy, consent }: ReprocessOptions,
  ): Promise<ImportAcknowledgment> {
    const { logger, intake, findPlugin } = this.#parts;
    const vault = await openActiveVault();
    const datastore = findDatastore(vault, datastoreId);
    const { name: datastoreName, datasourceName } = datastore;
    const start = (input: Pick<ImportInput, "source" | "forceReparse">, metadata: ImportRequestMetadata) =>
      intake.handleStartImport(
        {
          vaultId: vault.id,
          datastoreId,
          datastoreName,
          datastoreDescription: "",
          datasourceName,
          importType: "manual",
          ...input,
          metadata: { ...metadata, ...(triggeredBy && { triggeredBy }) },
        },
        { consent },
      );

    const plugin = await findPlugin(datasourceName);
    // Some services can also be read from the files that they export.
    if (plugin?.isRemote && !datastore.sourceUri) {
      const message = "handleReprocess: remote plugin detected, using forceReparse fallback";
      logger.info(message, { datastoreId, datasourceName });
      const source = { type: "data", data: {} } as const;
      return start({ source, forceReparse: true }, { trigger: "reprocess-remote-fallback" });
    }
    // An interrupted import may have left an archive that nobody knows of yet.
    if (readOwedPackage(vault.connect(), datastore.id)?.run) {
      await recoverInThread(vault, datastoreId);
    }
    const resolution = await resolveReprocessSource(vault.connect(), vault.path, datastoreId);
    const live = await findOriginal(plugin, datastore, manifestOf(resolution));
    if (live) {
      const { source, isMoved } = live;
      logger.info("handleReprocess: plugin prefers live source over archive", {
        datastoreId,
        type: source.type,
        archiveAvailable: resolution.ok,
        ...(source.type === "file" && { name: source.name, size: source.size }),
      });
      const metadata = { trigger: "reprocess-live-preferred", ...(isMoved && { isPartialSource: true }) };
      return start({ source }, metadata);
    }
    const { sourceEventSequence, isPartial, ...copy } = await this.#copyArchive(vault, datastore);
    const metadata = {
      trigger: "reprocess",
      sourceEventSequence,
      originalSourceUri: datastore.sourceUri ?? "",
      ...(isPartial && { isPartialSource: true }),
    };
    return this.#importCopy(copy, (source) => start({ source }, metadata));
  }

  /** Of the newest event, or of several where that has read only some of the source's files. */
  async #copyArchive(vault: ImportVault, { id, guid }: Datastore): Promise<CopiedSource> {
    const { tempDir: temporaryRoot } = this.#parts;
    const { resolution, newest } = await findCopies(vault, guid);
    const canDoWithOthers = newest?.isReadInParts && newest.isReadTogether && newest.copies.length > 0;
    const isUsable = resolution.ok || canDoWithOthers;
    if (!isUsable) {
      const { code, message } = resolution.error;
      throw new Refusal("source resolution failed", message, { code, reason: message });
    }
    const sourceEventSequence = resolution.ok ? resolution.source.eventSequence : newest!.eventSequence;
    requireCurrentArchive(vault, { id, guid }, sourceEventSequence);
    if (newest?.lost.length && newest.copies.length === 0) {
      throw new Error("The archive has no copy of the source any more.");
    }
    const copy =
      resolution.ok && (!newest || newest.isOfOneEvent || !newest.isReadTogether)
        ? await runPackageTask("extractReprocessSource", { source: resolution.source, temporaryRoot })
        : await runPackageTask("extractNewestCopies", {
            copies: newest!.copies,
            folderName: newest!.folderName,
            datastoreDir: datastoreFolder(vault, guid),
            temporaryRoot,
          });
    return { ...copy, sourceEventSequence, isPartial: newest?.isPartial ?? true };
  }

  async #importCopy(
    { tempDir, importSource }: ExtractedSource,
    start: (source: ImportSource) => Promise<ImportAcknowledgment>,
  ): Promise<ImportAcknowledgment> {
    const { folders, imports } = this.#parts;
    const answer = await start(importSource);
    if (!answer.accepted) {
      await rm(tempDir, { recursive: true, force: true }).catch(() => {});
      return answer;
    }
    const { importId } = answer;
    folders.keepUntilFinished(importId, tempDir);
    // It may be over already.
    if (!imports.get(importId)) await folders.removeFor(importId);
    return answer;
  }
}

async function openActiveVault(): Promise<ImportVault> {
  try {
    return await openImportVault();
  } catch (error) {
    throw new Refusal("no active vault", messageOf(error));
  }
}

function findDatastore(vault: ImportVault, guid: string): Datastore {
  const datastore = vault.connect().get<Datastore>(
    `SELECT datastore._id AS id, datastore.guid, datastore.name, datastore.source_uri AS sourceUri, datasource.name AS datasourceName
     FROM datastore JOIN datasource ON datasource._id = datastore.datasource WHERE datastore.guid = ?`,
    guid,
  );
  if (!datastore) throw new Refusal("datastore not found", `Datastore "${guid}" not found`);
  if (datastore.datasourceName) return datastore;
  const message = `Datastore "${guid}" has no linked datasource. Cannot determine import plugin.`;
  throw new Refusal("no linked datasource", message);
}

/** Again when an update has come in between. */
async function findCopies(vault: ImportVault, datastoreGuid: string) {
  const datastoreDir = datastoreFolder(vault, datastoreGuid);
  const target = { vaultDbPath: vault.databasePath, datastoreGuid, datastoreDir };
  for (;;) {
    const newest = await runPackageTask("locateNewestCopies", target);
    const resolution = await resolveReprocessSource(vault.connect(), vault.path, datastoreGuid);
    const isCurrent = !newest || !resolution.ok || newest.eventSequence === resolution.source.eventSequence;
    if (isCurrent) return { resolution, newest };
  }
}

/**
 * What the importer would rather read than a copy, if the source lies there: otherwise it came from another computer, or
 * is an older state. Where no copies are kept, the place of the source is read. If that isn't the one of the last changes,
 * it may hold less.
 */
async function findOriginal(
  plugin: ImportPlugin | undefined,
  { sourceUri }: Datastore,
  manifest: SourceManifest | undefined,
): Promise<{ readonly source: ImportSource; readonly isMoved?: boolean } | undefined> {
  const live = await plugin?.getPreferredLiveSource?.(manifest);
  if (!live || !("path" in live.source)) return live ?? undefined;
  const { source } = live;
  const path = normalizeSourceUri(sourceUri ?? "");
  if (path === normalizeSourceUri(source.path)) return live;
  if (manifest?.archive.type !== "manifest") return undefined;
  return { source: (await pathExists(path)) ? { ...source, path } : source, isMoved: true };
}

function manifestOf(resolution: ReprocessResolution) {
  return resolution.ok ? resolution.source.manifest : resolution.error.manifest;
}

/*
 * Starts an import of a known datastore without asking the user for its source. A request is
 * validated and checked against running imports; then the vault, the datastore and its plugin are
 * looked up, and an archive left unfinished is recovered. The source is chosen in a fixed order: a
 * remote fetch where no manifest exists, then the original that the plugin prefers, then a copy
 * extracted from the archive into a temporary folder. That folder belongs to this code until the
 * intake accepts the import, and to the folder registry afterwards. Failures on the way become an
 * answer that is not accepted.
 */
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
import { findImporter } from "../../../../services/datastore/retention/find-counting-copies.ts";
import { readOwedPackage } from "../../packages/owed-package.ts";
import type { SourceManifest } from "../../packages/source-manifest.ts";
import type { ImportPlugin } from "../../pipeline/import-plugin.ts";
import { isPacked } from "../../shared/source-files/place-of.ts";
import type { ActiveImports } from "../active-imports.ts";
import type { ImportIntake } from "../import-intake.ts";
import { datastoreFolder, type ImportVault, openImportVault } from "../import-vaults.ts";
import { recoverInThread } from "../recovery/recover-in-thread.ts";
import { runPackageTask } from "../run-package-task.ts";
import { chooseCopiesToRepair } from "./choose-copies-to-repair.ts";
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
  /**
   * May find nothing. The remote and live ways then drop out and only the archived copy remains.
   */
  readonly findPlugin: (datasourceName: string) => Promise<ImportPlugin | undefined>;
}

/**
 * The metadata travels with the copy because both describe the same archived state.
 */
interface CopiedSource extends ExtractedSource {
  readonly metadata: ImportRequestMetadata;
}

interface ReprocessOptions {
  /** Who wants the datastore imported again, when that is no ordinary wish of the user. */
  readonly triggeredBy?: ImportTrigger;
  /**
   * Goes to the intake beside the input, not as part of it.
   */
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
  /**
   * Names the case in the log, while the message of the error goes to the user.
   */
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
    // Serves the refusals and log entries made here. An accepted import carries the id that the
    // intake has given it.
    const importId = randomUUID();
    const { data, error } = ReprocessRequestSchema.safeParse(request);
    if (!data) {
      const issues = error.issues.map(({ message }) => message).join(", ");
      logger.error("handleReprocess rejected: validation failed", { importId, issues });
      return { accepted: false, importId, message: `Reprocess validation failed: ${issues}` };
    }
    const { datastoreId } = data;
    // Asked before the vault is opened or anything is copied, so a second click costs nothing.
    if (imports.findActiveImportForDatastore(datastoreId)) {
      logger.warn("handleReprocess rejected: same-datastore import in flight", { importId, datastoreId });
      const message = "Cannot reprocess: an import for this datastore is already in progress.";
      // The code lets the caller tell this case from the other refusals built here, which have
      // only a message.
      return { accepted: false, importId, message, errorCode: REPROCESS_IN_FLIGHT };
    }
    try {
      // The await matters: without it a rejection would go past the catch below and out to the
      // caller.
      return await this.#reprocess(data, options);
    } catch (failure) {
      // A refusal is an expected outcome and is logged under its own event; anything else is
      // logged as unexpected with the whole error. The user gets the message in both cases.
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
    // Holds what is the same for all three ways, so each of them adds only its source and its
    // metadata. The trigger is added only when there is one, and then wins over a triggeredBy in
    // that metadata.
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
    // An interrupted import may have left an archive that nobody knows of yet.
    if (readOwedPackage(vault.connect(), datastore.id)?.run) {
      await recoverInThread(vault, datastoreId);
    }
    // Comes after the recovery, so that an archive completed just now is found. A failure is not
    // refused yet, since the remote and the live way can do without an archive.
    const resolution = await resolveReprocessSource(vault.connect(), vault.path, datastoreId);
    const manifest = manifestOf(resolution);
    // Some services can also be read from the files that they export. What was fetched leaves no copy.
    if (plugin?.isRemote && !manifest) {
      const message = "handleReprocess: remote plugin detected, using forceReparse fallback";
      logger.info(message, { datastoreId, datasourceName });
      // There is no local content to hand over, hence the empty data; forceReparse goes along with
      // it.
      const source = { type: "data", data: {} } as const;
      return start({ source, forceReparse: true }, { trigger: "reprocess-remote-fallback" });
    }
    // The original goes before the archive even when the archive could be read. Only when there is
    // none to use is anything copied.
    const source = await findOriginal(plugin, datastore, manifest);
    if (source) {
      logger.info("handleReprocess: plugin prefers live source over archive", {
        datastoreId,
        type: source.type,
        archiveAvailable: resolution.ok,
        ...(source.type === "file" && { name: source.name, size: source.size }),
      });
      return start({ source }, { trigger: "reprocess-live-preferred" });
    }
    // Separates the metadata from the temporary folder and its source, so that the folder can be
    // followed until the import is over.
    const { metadata, ...copy } = await this.#copyArchive(vault, datastore);
    return this.#importCopy(copy, (copied) => start({ source: copied }, metadata));
  }

  async #copyArchive(vault: ImportVault, { id, guid, sourceUri }: Datastore): Promise<CopiedSource> {
    const { tempDir: temporaryRoot } = this.#parts;
    // Resolved once more, together with the copies that count, so that both describe the same
    // state of the datastore.
    const { resolution, counting } = await findCopies(vault, guid);
    if (!resolution.ok) {
      const { code, message } = resolution.error;
      // From here on the archive is the only way left, so a failed resolution now ends the
      // attempt, with the resolver's message for the user.
      throw new Refusal("source resolution failed", message, { code, reason: message });
    }
    const { source } = resolution;
    const { eventSequence: sourceEventSequence, manifest } = source;
    // Checked before anything is extracted, so that a refusal leaves no temporary folder behind.
    requireCurrentArchive(vault, { id, guid }, sourceEventSequence);
    const importer = findImporter({ vaultDb: vault.connect(), datastoreGuid: guid });
    // Without an archive of its own the newest copy is known by its place; without any counting
    // copies all of this stays empty. A place of "/home/ann/notes.zip" and no archive thus gives
    // that path as the original source further down.
    const { place, archive = place, isWhole = false } = counting?.newest ?? {};
    // Without counting copies or an importer the list is empty, and the one resolved source is
    // extracted instead.
    const copies = counting && importer ? chooseCopiesToRepair(counting, importer).read : [];
    // The names of its entries hang on where it lay.
    const isPiece = importer?.isInParts && !isWhole && copies.some(({ isFolder }) => isFolder);
    // Concerns a folder that is only a part of the whole source. Its entries can be named rightly
    // only from an unpacked place that is known, so it is better to stop than to import them under
    // other names.
    if (isPiece && (place === undefined || isPacked(place))) {
      throw new Error("The archive has no copy of the source any more.");
    }
    // A single file would be known by its own name alone, not by the folders in which the source has it.
    const areFiles = copies.some(
      ({ isFolder, name, sequence }) => sequence !== sourceEventSequence || (!isFolder && name.includes("/")),
    );
    // Copies with the sequences 5 and 7 are extracted together when the resolved source is 7, and
    // so is a lone file named "2024/notes.md". A lone "notes.zip" with the sequence 7, or an empty
    // list, takes the plain way through the resolved source.
    const copy = areFiles
      ? await runPackageTask("extractCopiedFiles", {
          copies,
          datastoreDir: datastoreFolder(vault, guid),
          temporaryRoot,
        })
      : await runPackageTask("extractReprocessSource", { source, temporaryRoot });
    // Tells the new import where its content first came from, since the files it reads lie in a
    // temporary folder. The flags are present only when they hold.
    const metadata = {
      trigger: "reprocess",
      sourceEventSequence,
      originalSourceUri: archive ?? sourceUri ?? "",
      ...(place !== undefined && { copiedFrom: place }),
      ...(isWhole && { isWholeSource: true }),
      ...(manifest.archive.directory?.isPartial && { isPartialSource: true }),
    };
    return { ...copy, metadata };
  }

  /**
   * Sees to it that the temporary folder outlives the import that reads from it, but not by much.
   */
  async #importCopy(
    { tempDir, importSource }: ExtractedSource,
    start: (source: ImportSource) => Promise<ImportAcknowledgment>,
  ): Promise<ImportAcknowledgment> {
    const { folders, imports } = this.#parts;
    const answer = await start(importSource);
    if (!answer.accepted) {
      // Nobody will read the copy after a refusal. An error while deleting is swallowed, so that
      // the caller still gets the intake's answer.
      await rm(tempDir, { recursive: true, force: true }).catch(() => {});
      return answer;
    }
    const { importId } = answer;
    // Registered first and checked afterwards. In the other order, an import that ended between
    // the two steps would leave its folder registered with nothing to remove it.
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
    // Turned into a refusal so that the log names the cause instead of calling it unexpected.
    throw new Refusal("no active vault", messageOf(error));
  }
}

function findDatastore(vault: ImportVault, guid: string): Datastore {
  // The caller knows the datastore by its guid; the numeric id is fetched for the lookups that go
  // by row, such as that of an owed package.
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
    const counting = await runPackageTask("locateCountingCopies", target);
    const resolution = await resolveReprocessSource(vault.connect(), vault.path, datastoreGuid);
    const newest = counting?.newest.sequence;
    // With 7 from the copies and 8 from the resolution both are read again; with 8 and 8 they are
    // returned. If there are no copies or no resolution, there is nothing to compare and the loop
    // ends.
    const isCurrent = !counting || !resolution.ok || newest === resolution.source.eventSequence;
    if (isCurrent) return { resolution, counting };
  }
}

/**
 * What the importer would rather read than a copy, if the source lies there: otherwise it came from another computer, or
 * is an older state. Where no copies are kept, the place of the source is read.
 */
async function findOriginal(
  plugin: ImportPlugin | undefined,
  { sourceUri }: Datastore,
  manifest: SourceManifest | undefined,
): Promise<ImportSource | undefined> {
  // No plugin, a plugin without such a preference, and a plugin that finds nothing all come out
  // the same: the archive is used.
  const live = await plugin?.getPreferredLiveSource?.(manifest);
  if (!live) return undefined;
  const { source } = live;
  // A source without a path has no place to compare, so the plugin's word is enough.
  if (!("path" in source)) return source;
  const path = normalizeSourceUri(sourceUri ?? "");
  // Both paths are normalized first, so that two spellings of one place count as equal.
  if (path === normalizeSourceUri(source.path)) return source;
  // The plugin points somewhere else than where this datastore came from. If the archive is of
  // another type than "manifest", a copy is preferred to content that may belong to a different
  // source.
  if (manifest?.archive.type !== "manifest") return undefined;
  // The recorded place wins if it still exists, read in the way the plugin has described. With
  // "/old/notes" recorded and "/new/notes" offered, the first is read while it is there and the
  // second once it is gone.
  return (await pathExists(path)) ? { ...source, path } : source;
}

/**
 * A failed resolution can still know the manifest, and that is enough to choose between the
 * remote, the live and the archived way.
 */
function manifestOf(resolution: ReprocessResolution) {
  return resolution.ok ? resolution.source.manifest : resolution.error.manifest;
}

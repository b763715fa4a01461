/*
 * Connects source discovery with the window and the rest of the main process. The constructor
 * builds the store and the service and hands the service narrow functions in place of the
 * datastore and import subsystems; `initialize` then routes each IPC channel to one service
 * method. To judge files, the service asks for a set of look-ups bound to one vault, which
 * remember what they have read for as long as that set is used. Events travel the other way, from
 * the service through `publish`, marked with their vault.
 */
import { homedir } from "node:os";
import type { z } from "zod";
import {
  SOURCE_DISCOVERY_ENTITY,
  SourceDiscoveryIpcChannel,
} from "../../../../shared/channels/source-discovery.ts";
import type { CentralEventBus } from "../../core/event-bus/central-event-bus.ts";
import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";
import type { ImportV2Subsystem } from "../../features/import-v2/orchestration/import-v2-subsystem.ts";
import { SubSystemBaseClass } from "../../interfaces/SubSystem/base/subsystem-base-class.ts";
import { messageOf } from "../../libs/message-of.ts";
import type { DatastoreService } from "../datastore/datastore-service.ts";
import { createDispatchBoundary } from "./apply/dispatch-boundary.ts";
import { createSourceDiscoveryActions } from "./create-source-discovery-actions.ts";
import type { ResolveDeps } from "./resolve-finding-target.ts";
import { sourceDiscoveryChannelConfig } from "./source-discovery-channel-config.ts";
import type { StartScanSchema } from "./source-discovery-requests.ts";
import { SourceDiscoveryService } from "./source-discovery-service.ts";
import type { ImportedFolder, KeptFile } from "./store/discovery-rows.ts";
import { SourceDiscoveryStore, type SourceDiscoveryStoreParts } from "./store/source-discovery-store.ts";

/**
 * Names just the methods that are called, so a test can pass small objects. The logger is left out
 * because this module supplies its own.
 */
export interface SourceDiscoverySubsystemParts extends Omit<SourceDiscoveryStoreParts, "logger"> {
  readonly datastores: Pick<
    DatastoreService,
    | "checkDatastoreNameUniqueness"
    | "findDatastoreBySourceUri"
    | "findDatastoresByDatasource"
    | "getDatastoresByGuids"
  >;
  readonly imports: Pick<ImportV2Subsystem, "getImportStarter" | "handleGetStatus">;
}

const logger = OTelLoggerFactory.getLogger("kestrune.features.source-discovery");

/** Through which the window finds out what the user's folders hold, and has it imported. */
export class SourceDiscoverySubsystem extends SubSystemBaseClass<typeof sourceDiscoveryChannelConfig> {
  readonly #parts: SourceDiscoverySubsystemParts;
  readonly #ledger: SourceDiscoveryStore;
  readonly #service: SourceDiscoveryService;

  constructor(eventBus: CentralEventBus, parts: SourceDiscoverySubsystemParts) {
    super(eventBus, { subsystemName: SOURCE_DISCOVERY_ENTITY, channelConfig: sourceDiscoveryChannelConfig });
    this.#parts = parts;
    const { contextService, dbInfra, datastores, imports } = parts;
    this.#ledger = new SourceDiscoveryStore({ logger, contextService, dbInfra });
    this.#service = new SourceDiscoveryService({
      logger,
      ledger: this.#ledger,
      // Makes a new set of look-ups at each call, so that nothing remembered in one is carried
      // over to the next.
      createResolveDeps: (vaultId) => this.#createResolveDeps(vaultId),
      emit: (eventName, payload, vaultId) => this.publish(eventName, payload, { metadata: { vaultId } }),
      dispatchBoundary: createDispatchBoundary({ importStarter: imports.getImportStarter(), eventBus }),
      // Gives null both for an unknown guid and for a source in any status but active, such as
      // "deleting".
      resolveDatastore: async (vaultId, guid) => {
        const datastore = (await datastores.getDatastoresByGuids(vaultId, [guid])).get(guid);
        return datastore?.status === "active" ? datastore : null;
      },
      isNameTaken: async (vaultId, name) =>
        (await datastores.checkDatastoreNameUniqueness(vaultId, name)).exists,
      // The status is taken from the records fetched by guid, in one call for all of them. The
      // filter keeps the order in which the sources were found.
      findDatastoresByDatasource: async (vaultId, datasource) => {
        const found = await datastores.findDatastoresByDatasource(vaultId, datasource);
        const guids = found.map(({ guid }) => guid);
        const known = await datastores.getDatastoresByGuids(vaultId, guids);
        return found.filter(({ guid }) => known.get(guid)?.status === "active");
      },
    });
  }

  override async initialize(): Promise<void> {
    await super.initialize();
    const channels = SourceDiscoveryIpcChannel;
    const service = this.#service;
    // Shared by the IPC channel and the offered actions, so both fall back to the home folder. The
    // default applies only where `roots` is undefined.
    const startScan = ({ roots = [homedir()], vaultId }: z.infer<typeof StartScanSchema>) =>
      service.startScan({ vaultId, roots });
    this.onIpcEvent(channels.START_SCAN, startScan);
    this.onIpcEvent(channels.CANCEL_SCAN, (request) => service.cancelScan(request));
    this.onIpcEvent(channels.GET_LATEST_SCAN, (request) => service.getLatestScan(request));
    this.onIpcEvent(channels.GET_SCAN_STATUS, (request) => service.getScanStatus(request));
    this.onIpcEvent(channels.GET_SCAN_REPORT, (request) => service.getScanReport(request));
    this.onIpcEvent(channels.APPLY_SELECTION, (request) => service.applySelection(request));
    this.onIpcEvent(channels.UPDATE_FINDING, (request) => service.updateFinding(request));
    this.onIpcEvent(channels.LIST_DATASTORE_CANDIDATES, (request) =>
      service.listDatastoreCandidates(request),
    );
    this.onIpcEvent(channels.SET_FINDING_TARGET, (request) => service.setFindingTarget(request));
    this.onIpcEvent(channels.SET_FINDING_IGNORED, (request) => service.setFindingIgnored(request));
    this.offerActions(createSourceDiscoveryActions(service, startScan));
  }

  override async shutdown(): Promise<void> {
    // The service goes first, since it publishes through the base class and may still have
    // something to tell while it winds down.
    await this.#service.shutdown();
    await super.shutdown();
  }

  /**
   * Reads the imported files once, up front, so that list stays as it was when the set was made.
   * The other look-ups ask when they are called.
   */
  async #createResolveDeps(vaultId: string): Promise<ResolveDeps> {
    const { datastores, imports } = this.#parts;
    const ledger = this.#ledger;
    // Holds promises and not results: two calls for the same guid share one read even if the
    // second comes before the first has ended.
    const folders = new Map<string, Promise<ImportedFolder>>();
    const keptFiles = new Map<string, Promise<readonly KeptFile[]>>();
    return {
      readImportedFolder(guid) {
        const folder = folders.get(guid) ?? ledger.readImportedFolder(vaultId, guid);
        folders.set(guid, folder);
        return folder;
      },
      readKeptFiles(guid) {
        // The failure is caught before the promise is stored, so a source with unreadable copies
        // counts as having none, and the warning comes once per set and not once per file.
        const files =
          keptFiles.get(guid) ??
          ledger.readKeptFiles(vaultId, guid).catch((error) => {
            logger.warn("The copies of a source could not be read", { guid, error: messageOf(error) });
            return [];
          });
        keptFiles.set(guid, files);
        return files;
      },
      importedFiles: await ledger.readImportedFiles(vaultId),
      getProvenanceByPath: (path) => ledger.getProvenanceByPath(vaultId, path),
      getImportedProvenanceByHash: (hash) => ledger.getImportedProvenanceByHash(vaultId, hash),
      findDatastoreBySourceUri: (datasource, path) =>
        datastores.findDatastoreBySourceUri(vaultId, datasource, path),
      // An active source is alive without a look at the imports. A pending one is alive only while
      // an import of the same id has a status; with no source at all the answer is false, whatever
      // the imports say.
      async isDatastoreAlive(guid) {
        const datastore = (await datastores.getDatastoresByGuids(vaultId, [guid])).get(guid);
        if (datastore?.status === "active") return true;
        // While it is filled for the first time, it bears the id of its import.
        return datastore !== undefined && imports.handleGetStatus({ importId: guid }) !== null;
      },
    };
  }
}

import { extname } from "node:path";
import { findService } from "../../../core/container/find-service.ts";
import { ServiceTokens } from "../../../core/container/service-tokens.ts";
import { vaultDatabaseName } from "../../../database/vault-names.ts";
import { ResourceResolver } from "../../../features/import-v2/packages/resource-resolver.ts";
import { FileSystemAPI } from "../../../filesystem/api/file-system-api.ts";
import { buildDatastoreUri } from "../../../filesystem/paths/event-package-paths.ts";
import type { DatastoreServices } from "../datastore-services.ts";
import type { ResolveResourceRequest, ResolveResourceResponse } from "../inspection/event-package-records.ts";
import { DatastoreOpenPipeline, type DatastoreOpenSteps } from "./datastore-open-pipeline.ts";
import type { PackageWorker } from "./package-worker.ts";
import { getMimeType } from "./resource-mime-type.ts";

/** Finds the attachments that imports have stored in the folders of their datastores. */
export class StoredResources {
  readonly resolver: ResourceResolver;
  readonly openPipeline: DatastoreOpenPipeline;
  readonly #services: DatastoreServices;

  constructor(services: DatastoreServices, worker: PackageWorker, steps: Partial<DatastoreOpenSteps> = {}) {
    const { logger } = services;
    this.#services = services;
    this.resolver = new ResourceResolver(logger, (indexPath) => worker.run("loadResourceOwners", indexPath));
    this.openPipeline = new DatastoreOpenPipeline(
      {
        trimDatastoreEventTrace: (folder) => worker.run("trimDatastoreEventTrace", folder),
        reconcileDatastoreCommitJournals: (folder) => worker.run("reconcileDatastoreCommitJournals", folder),
        processPendingCompactions: (folder) => worker.run("processPendingCompactions", folder),
        reconcilePendingPrunes: (folder) => worker.run("reconcilePendingPrunes", folder),
        reconcilePendingTailPrunes: (folder) => worker.run("reconcilePendingTailPrunes", folder),
        ensureResourceIndex: (folder) => worker.run("ensureResourceIndex", folder),
        ...steps,
      },
      logger,
    );
  }

  async resolveResource({
    vaultId,
    datastoreGuid,
    filename,
  }: ResolveResourceRequest): Promise<ResolveResourceResponse> {
    const datastoreDir = await this.#locateDatastore(vaultId, datastoreGuid);
    await this.openPipeline.ensureResourceIndexForDatastore(datastoreDir, datastoreGuid);
    const resource = await this.resolver.resolve({ datastoreDir, datastoreGuid, filename });
    if (!resource) return { found: false };
    const { absolutePath } = resource;
    return { found: true, absolutePath, mimeType: getMimeType(extname(absolutePath).slice(1)) };
  }

  async #locateDatastore(vaultId: string, datastoreGuid: string): Promise<string> {
    const context = await this.#services.contextService?.getActiveUserContext();
    const fileSystem = findService(ServiceTokens.FileSystemInfra);
    if (!context || !fileSystem) throw new Error("Services not initialized");
    const files = new FileSystemAPI(context, fileSystem);
    return files.resolveToPhysicalPath(buildDatastoreUri(vaultDatabaseName(vaultId), datastoreGuid));
  }
}

import type { z } from "zod";
import { findService } from "../../../core/container/find-service.ts";
import { ServiceTokens } from "../../../core/container/service-tokens.ts";
import { openUserVault } from "../../../database/vault/open-user-vault.ts";
import type { DatastoreServices } from "../datastore-services.ts";
import type { OfDatastoreGuid } from "../inspection/inspection-records.ts";
import type { PackageWorker } from "../packages/package-worker.ts";
import { datastoreDirOf } from "../rewind/rewind-task.ts";
import { listVaultRewinds } from "./list-vault-rewinds.ts";
import type {
  ChangesPage,
  FileChanges,
  GetChangesRequest,
  GetFileChangesRequestSchema,
  GetTimelineRequest,
  ListRewindsRequest,
  RewindPage,
  Timeline,
  UnrepairableFiles,
} from "./review-records.ts";

const TIMELINE_EVENTS = 30;
const CHANGES = 50;
const NAMED_FILES = 20;

/** Shows people what became of a source over time. */
export class SourceReviews {
  readonly #services: DatastoreServices;
  readonly #worker: PackageWorker;

  constructor(services: DatastoreServices, worker: PackageWorker) {
    this.#services = services;
    this.#worker = worker;
  }

  readonly getTimeline = async ({
    limit = TIMELINE_EVENTS,
    cursor,
    ...source
  }: GetTimelineRequest): Promise<Timeline> => {
    const { vaultDbPath, datastoreGuid } = await this.#locate(source);
    const activeImportId = findService(ServiceTokens.ImportV2Subsystem)?.findImportInto(datastoreGuid);
    return this.#worker.run("readTimeline", { vaultDbPath, datastoreGuid, limit, cursor, activeImportId });
  };

  readonly listRewinds = async ({ vaultId, ...wanted }: ListRewindsRequest): Promise<RewindPage> => {
    const vault = await openUserVault(vaultId, this.#services);
    return listVaultRewinds(vault.connect(), wanted);
  };

  readonly getChanges = async (request: GetChangesRequest): Promise<ChangesPage> => {
    const { vaultId, datastoreGuid, limit = CHANGES, ...wanted } = request;
    const location = await this.#locate({ vaultId, datastoreGuid });
    return this.#worker.run("readChanges", { ...location, ...wanted, limit });
  };

  readonly getFileChanges = async (
    request: z.infer<typeof GetFileChangesRequestSchema>,
  ): Promise<FileChanges> => {
    const { datastoreDir } = await this.#locate(request);
    return this.#worker.run("readFileChanges", { datastoreDir, eventSequence: request.eventSequence });
  };

  readonly listUnrepairableFiles = async (source: OfDatastoreGuid): Promise<UnrepairableFiles> => {
    const names = await this.#worker.run("listUnrepairableFiles", await this.#locate(source));
    return { count: names.length, names: names.slice(0, NAMED_FILES) };
  };

  async #locate({ vaultId, datastoreGuid }: OfDatastoreGuid) {
    const { path: vaultPath, databasePath: vaultDbPath } = await openUserVault(vaultId, this.#services);
    return { vaultDbPath, datastoreGuid, datastoreDir: datastoreDirOf({ vaultPath, datastoreGuid }) };
  }
}

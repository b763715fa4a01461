import { EncodedAnswer } from "../../../../../shared/encoded-answer.ts";
import { vaultDatabaseName } from "../../../database/vault-names.ts";
import { buildEventPath } from "../../../filesystem/paths/event-package-paths.ts";
import { messageOf } from "../../../libs/message-of.ts";
import type { DatastoreServices } from "../datastore-services.ts";
import type { PackageWorker } from "../packages/package-worker.ts";
import type {
  EventPackageManifest,
  GetEvaluationReportRequest,
  GetEventPackageManifestRequest,
} from "./event-package-records.ts";

/** Shows the window what imports have left in the folders of their datastores. Never fails: what can't be read isn't there. */
export class PackageInspection {
  readonly #services: Pick<DatastoreServices, "contextService" | "logger">;
  readonly #worker: PackageWorker;

  constructor(services: DatastoreServices, worker: PackageWorker) {
    this.#services = services;
    this.#worker = worker;
  }

  async readEvaluationReport(request: GetEvaluationReportRequest): Promise<EncodedAnswer | { report: null }> {
    this.#services.logger.debug("[DatastoreSubsystem] Evaluation report request", { ...request });
    return (await this.#inspect("readEvaluationReport", request, "evaluation report")) ?? { report: null };
  }

  async inspectEventPackage(
    request: GetEventPackageManifestRequest,
  ): Promise<EncodedAnswer | EventPackageManifest> {
    const answer = await this.#inspect("inspectEventPackage", request, "event package manifest");
    return answer ?? describeMissingPackage(request);
  }

  async #inspect(
    task: "readEvaluationReport" | "inspectEventPackage",
    request: GetEvaluationReportRequest | GetEventPackageManifestRequest,
    subject: string,
  ): Promise<EncodedAnswer | undefined> {
    const { contextService, logger } = this.#services;
    if (!contextService) {
      logger.warn(`[DatastoreSubsystem] Context service not available for ${subject}`);
      return undefined;
    }
    try {
      const context = await contextService.getActiveUserContext();
      if (!context) {
        logger.warn(`[DatastoreSubsystem] No active user context for ${subject}`);
        return undefined;
      }
      const vaultId = vaultDatabaseName(request.vaultId);
      const input = { actor: context.getSnapshot(), request: { ...request, vaultId } };
      return new EncodedAnswer(await this.#worker.run(task, input));
    } catch (error) {
      const details = { ...request, error: messageOf(error) };
      logger.warn(`[DatastoreSubsystem] Failed to read ${subject}`, details);
      return undefined;
    }
  }
}

function describeMissingPackage({
  datastoreGuid,
  eventSequence,
}: GetEventPackageManifestRequest): EventPackageManifest {
  const file = { exists: false, size: 0 };
  const folder = { exists: false, fileCount: 0, totalSize: 0 };
  return {
    basePath: buildEventPath(datastoreGuid, eventSequence),
    metadata: { ...file, content: null },
    blocksCsv: { ...file, name: "blocks.csv" },
    diffCsv: { ...file, name: "blocks_diff.csv" },
    resources: folder,
    data: folder,
  };
}

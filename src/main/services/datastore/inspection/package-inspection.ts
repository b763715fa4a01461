import { EncodedAnswer } from "../../../../../shared/encoded-answer.ts";
import type { ExecutionContextState } from "../../../database/context/execution-context-state.ts";
import { openUserVault } from "../../../database/vault/open-user-vault.ts";
import { vaultDatabaseName } from "../../../database/vault-names.ts";
import { buildEventPath } from "../../../filesystem/paths/event-package-paths.ts";
import { messageOf } from "../../../libs/message-of.ts";
import type { DatastoreServices } from "../datastore-services.ts";
import type { PackageWorker } from "../packages/package-worker.ts";
import { listRewinds } from "../retention/prune-link-inputs.ts";
import type {
  EventPackageManifest,
  GetEvaluationReportRequest,
  GetEventPackageManifestRequest,
} from "./event-package-records.ts";

/** Shows the window what imports have left in the folders of their datastores. Never fails: what can't be read isn't there. */
export class PackageInspection {
  readonly #services: Pick<DatastoreServices, "contextService" | "dbInfra" | "logger">;
  readonly #worker: PackageWorker;

  constructor(services: DatastoreServices, worker: PackageWorker) {
    this.#services = services;
    this.#worker = worker;
  }

  async readEvaluationReport(request: GetEvaluationReportRequest): Promise<EncodedAnswer | { report: null }> {
    this.#services.logger.debug("[DatastoreSubsystem] Evaluation report request", { ...request });
    const answer = await this.#inspect(request, "evaluation report", async (actor, vaultId) =>
      this.#worker.run("readEvaluationReport", {
        actor,
        request: { ...request, vaultId },
        rewinds: await this.#listRewinds(request),
      }),
    );
    return answer ?? { report: null };
  }

  async inspectEventPackage(
    request: GetEventPackageManifestRequest,
  ): Promise<EncodedAnswer | EventPackageManifest> {
    const answer = await this.#inspect(request, "event package manifest", (actor, vaultId) =>
      this.#worker.run("inspectEventPackage", { actor, request: { ...request, vaultId } }),
    );
    return answer ?? describeMissingPackage(request);
  }

  async #listRewinds({ vaultId, datastoreGuid }: GetEvaluationReportRequest) {
    const { connect } = await openUserVault(vaultId, this.#services);
    return listRewinds(connect(), datastoreGuid);
  }

  async #inspect(
    request: GetEvaluationReportRequest | GetEventPackageManifestRequest,
    subject: string,
    inspect: (actor: ExecutionContextState, vaultId: string) => Promise<Uint8Array>,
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
      return new EncodedAnswer(await inspect(context.getSnapshot(), vaultDatabaseName(request.vaultId)));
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

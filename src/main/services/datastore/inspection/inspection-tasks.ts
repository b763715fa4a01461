import { createBridgeCodec } from "../../../../../shared/bridge-codec.ts";
import type { ExecutionContextState } from "../../../database/context/execution-context-state.ts";
import { WorkerFileSystemAPI } from "../../../filesystem/worker/worker-file-system-api.ts";
import type { GetEvaluationReportRequest, GetEventPackageManifestRequest } from "./event-package-records.ts";
import { inspectEventPackageManifest } from "./inspect-event-package-manifest.ts";
import { readEvaluationReport } from "./read-evaluation-report.ts";

interface InspectionTask<Request> {
  /** Who asks. */
  readonly actor: ExecutionContextState;
  readonly request: Request;
}

const { encode } = createBridgeCodec();

/** A thread's answers to the window: a large import leaves a report and lists of many megabytes. */
export const INSPECTION_TASKS = {
  async inspectEventPackage({ actor, request }: InspectionTask<GetEventPackageManifestRequest>) {
    const { vaultId, datastoreGuid, eventSequence } = request;
    const files = new WorkerFileSystemAPI(actor);
    return toMessage(await inspectEventPackageManifest(files, vaultId, datastoreGuid, eventSequence));
  },
  async readEvaluationReport({ actor, request }: InspectionTask<GetEvaluationReportRequest>) {
    const { vaultId, datastoreGuid, eventSequence } = request;
    const files = new WorkerFileSystemAPI(actor);
    return toMessage({ report: await readEvaluationReport(files, vaultId, datastoreGuid, eventSequence) });
  },
};

const toMessage = (answer: unknown): Uint8Array => new TextEncoder().encode(encode(answer));

import { createBridgeCodec } from "../../../../../shared/bridge-codec.ts";
import type { EvaluationReport } from "../../../../../shared/imports/evaluation-report.ts";
import { isRecord } from "../../../../../shared/values.ts";
import type { ExecutionContextState } from "../../../database/context/execution-context-state.ts";
import { WorkerFileSystemAPI } from "../../../filesystem/worker/worker-file-system-api.ts";
import type { StoredRewind } from "../retention/prune-link-inputs.ts";
import type { GetEvaluationReportRequest, GetEventPackageManifestRequest } from "./event-package-records.ts";
import { inspectEventPackageManifest } from "./inspect-event-package-manifest.ts";
import { readEvaluationReport } from "./read-evaluation-report.ts";

interface InspectionTask<Request> {
  /** Who asks. */
  readonly actor: ExecutionContextState;
  readonly request: Request;
}

interface ReportTask extends InspectionTask<GetEvaluationReportRequest> {
  /** Those of the datastore. */
  readonly rewinds: readonly StoredRewind[];
}

const { encode } = createBridgeCodec();

/** A thread's answers to the window: a large import leaves a report and lists of many megabytes. */
export const INSPECTION_TASKS = {
  async inspectEventPackage({ actor, request }: InspectionTask<GetEventPackageManifestRequest>) {
    const { vaultId, datastoreGuid, eventSequence } = request;
    const files = new WorkerFileSystemAPI(actor);
    return toMessage(await inspectEventPackageManifest(files, vaultId, datastoreGuid, eventSequence));
  },
  async readEvaluationReport({ actor, request, rewinds }: ReportTask) {
    const report = await readEvaluationReport(new WorkerFileSystemAPI(actor), request, rewinds);
    return toMessage({ report: report && request.isBrief ? withoutLists(report) : report });
  },
};

const withoutLists = (report: EvaluationReport): EvaluationReport => ({
  ...report,
  pluginEvaluation: dropLists(report.pluginEvaluation) as EvaluationReport["pluginEvaluation"],
});

function dropLists(value: unknown): unknown {
  if (!isRecord(value)) return value;
  const members = Object.entries(value).filter(([, member]) => !Array.isArray(member));
  return Object.fromEntries(members.map(([name, member]) => [name, dropLists(member)]));
}

const toMessage = (answer: unknown): Uint8Array => new TextEncoder().encode(encode(answer));

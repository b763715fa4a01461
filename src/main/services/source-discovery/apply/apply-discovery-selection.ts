import { basename, extname } from "node:path";
import type { ImportInput } from "../../../../../shared/imports/import-input.ts";
import type {
  AppliedSelection,
  DiscoveryFinding,
  FindingApplyStatus,
} from "../../../../../shared/source-discovery/discovery-report.ts";
import { messageOf } from "../../../libs/message-of.ts";
import type { ApplyContext, DatastoreName } from "./apply-context.ts";
import { handleFindingImportTerminal } from "./handle-finding-import-terminal.ts";
import { markFindingApplyStatus } from "./mark-finding-apply-status.ts";

type ApplyOutcome = "dispatched" | "skipped" | "failed";

/** What has been asked for before, and has not failed. */
const TAKEN_CARE_OF: readonly FindingApplyStatus[] = ["queued", "importing", "done"];

/** Has the chosen findings imported. Doesn't wait for the imports, which tell of their end by themselves. */
export async function applyDiscoverySelection(context: ApplyContext): Promise<Required<AppliedSelection>> {
  const { vaultId, scanId, selections, ledger, logger } = context;
  const chosen = await ledger.getFindingsByIds(vaultId, selections);
  const wanted = chosen.filter(({ ignored }) => !ignored);
  const ignoredSkipped = chosen.length - wanted.length;
  const counts = { dispatched: 0, skipped: ignoredSkipped, failed: 0 };
  for (const finding of wanted) counts[await applyFinding(context, finding)] += 1;
  logger.info("Source discovery: applied selection", { scanId, ...counts, ignoredSkipped });
  return counts;
}

export async function applyFinding(context: ApplyContext, finding: DiscoveryFinding): Promise<ApplyOutcome> {
  const { state, apply_status, target_datastore_guid: guid } = finding;
  if (TAKEN_CARE_OF.includes(apply_status)) return "skipped";
  if (state === "new") return dispatchFindingImport(context, finding, toImportInput(context, finding));
  if (state !== "update") return "skipped";
  const target = guid && (await context.resolveDatastore(guid));
  if (!target && !context.onDriftImportNew) return "skipped";
  return dispatchFindingImport(context, finding, toImportInput(context, finding, target || undefined));
}

export async function dispatchFindingImport(
  context: ApplyContext,
  finding: DiscoveryFinding,
  input: ImportInput,
): Promise<Exclude<ApplyOutcome, "skipped">> {
  const { _id: findingId } = finding;
  const noted = Promise.withResolvers<void>();
  try {
    const { importId } = await context.boundary.dispatch(input);
    context.boundary.onTerminal(importId, async (result) => {
      // The end is to be the last that is written of it.
      await noted.promise;
      await handleFindingImportTerminal(context, finding, result);
    });
    await markFindingApplyStatus(context, findingId, "queued", { applyImportId: importId });
    await markFindingApplyStatus(context, findingId, "importing");
    return "dispatched";
  } catch (error) {
    await markFindingApplyStatus(context, findingId, "failed", { error: messageOf(error) });
    return "failed";
  } finally {
    noted.resolve();
  }
}

function toImportInput(
  { vaultId }: ApplyContext,
  { source_path: path, size_bytes: size, datasource }: DiscoveryFinding,
  target?: DatastoreName,
): ImportInput {
  const name = basename(path);
  return {
    ...{ vaultId, datasourceName: datasource, importType: "manual" },
    datastoreName: target?.name ?? (basename(path, extname(path)) || name),
    datastoreDescription: "",
    source: { type: "file", path, name, size },
    ...(target && { datastoreId: target.guid }),
  };
}

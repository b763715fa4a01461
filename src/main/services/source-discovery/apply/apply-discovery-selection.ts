/*
 * Turns chosen findings into imports. The state and apply status of each finding that isn't
 * ignored decide whether it gets a new datastore, updates an existing one or is skipped. An import
 * is handed to the boundary, and the finding then goes through "queued" and "importing", while its
 * end arrives later through a callback. Names given within one selection are shared through the
 * context's set, which is why findings are handled one after another.
 */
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

/**
 * "dispatched" means that the import was accepted, not that it has finished. The words are also
 * the keys of the counts.
 */
type ApplyOutcome = "dispatched" | "skipped" | "failed";

/** What has been asked for before, and has not failed. */
const TAKEN_CARE_OF: readonly FindingApplyStatus[] = ["queued", "importing", "done"];

/** Has the chosen findings imported. Doesn't wait for the imports, which tell of their end by themselves. */
export async function applyDiscoverySelection(context: ApplyContext): Promise<Required<AppliedSelection>> {
  const { vaultId, scanId, selections, ledger, logger } = context;
  const chosen = await ledger.getFindingsByIds(vaultId, scanId, selections);
  const wanted = chosen.filter(({ ignored }) => !ignored);
  // Ignored findings start off the skipped count: with 5 found and 2 of them ignored, it begins at
  // 2. Ids that the ledger doesn't return are counted nowhere.
  const ignoredSkipped = chosen.length - wanted.length;
  const counts = { dispatched: 0, skipped: ignoredSkipped, failed: 0 };
  // Not in parallel: each finding has to reserve its name before the next one looks for a free
  // one.
  for (const finding of wanted) counts[await applyFinding(context, finding)] += 1;
  logger.info("Source discovery: applied selection", { scanId, ...counts, ignoredSkipped });
  return counts;
}

export async function applyFinding(context: ApplyContext, finding: DiscoveryFinding): Promise<ApplyOutcome> {
  const { state, apply_status, target_datastore_guid: guid } = finding;
  // Keeps a second apply from importing the same finding twice. A "failed" one passes, so it can
  // be tried again.
  if (TAKEN_CARE_OF.includes(apply_status)) return "skipped";
  if (state === "new") return importAsNew(context, finding);
  if (state !== "update") return "skipped";
  // Without a guid nothing is looked up, and the finding is treated like one whose datastore is
  // gone.
  const target = guid && (await context.resolveDatastore(guid));
  if (target)
    return dispatchFindingImport(context, finding, toImportInput(context, finding, target.name, target));
  return context.onDriftImportNew ? importAsNew(context, finding) : "skipped";
}

async function importAsNew(context: ApplyContext, finding: DiscoveryFinding): Promise<ApplyOutcome> {
  const { source_path: path } = finding;
  const name = await findFreeName(context, basename(path, extname(path)));
  return dispatchFindingImport(context, finding, toImportInput(context, finding, name));
}

/** With a number if there is one like it: two folders often have a file of the same name. */
async function findFreeName({ givenNames, isNameTaken }: ApplyContext, wanted: string): Promise<string> {
  let name = wanted;
  // If "notes" and "notes 2" are taken, "Notes" becomes "Notes 3". The number is always put after
  // the wanted name, not after the last attempt.
  for (let number = 2; givenNames.has(name.toLowerCase()) || (await isNameTaken(name)); number += 1) {
    name = `${wanted} ${number}`;
  }
  // The import has only been asked for at this point, so the set has to hold the name for the rest
  // of the selection.
  givenNames.add(name.toLowerCase());
  return name;
}

export async function dispatchFindingImport(
  context: ApplyContext,
  finding: DiscoveryFinding,
  input: ImportInput,
): Promise<Exclude<ApplyOutcome, "skipped">> {
  const { _id: findingId } = finding;
  // Holds back the callback until the statuses below are written. A quick import could otherwise
  // be marked "done" first and then fall back to "importing".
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
    // Needed after a failure too, or a callback that is already registered would wait forever.
    noted.resolve();
  }
}

/**
 * With a target, its guid goes along as the datastore id. Without one the field is left out
 * altogether and only the name is given.
 */
export function toImportInput(
  { vaultId }: Pick<ApplyContext, "vaultId">,
  { source_path: path, size_bytes: size, datasource: datasourceName }: DiscoveryFinding,
  datastoreName: string,
  target?: DatastoreName,
): ImportInput {
  return {
    vaultId,
    datasourceName,
    datastoreName,
    datastoreDescription: "",
    importType: "manual",
    source: { type: "file", path, name: basename(path), size },
    ...(target && { datastoreId: target.guid }),
  };
}

/*
 * Draws the row of one file that a search found and offers what its state allows. A finding that
 * is new or changed can be ticked for a joint import, one that may match an existing source gets a
 * menu for its target, and an unchanged one can be updated through the source made from it. The
 * ticks live in the store behind useChosenSources, shared with the bar that starts the import.
 * Ignoring a finding goes to the main process and takes it out of the choice first.
 */
import { EyeOff } from "lucide-react";
import { SourceDiscoveryIpcChannel } from "../../../../../shared/channels/source-discovery.ts";
import type { UiDatastore } from "../../../../../shared/data-grid/ui-datastore.ts";
import { formatBytes } from "../../../../../shared/format-bytes.ts";
import type { ReportedFinding } from "../../../../../shared/source-discovery/discovery-report.ts";
import { ask } from "../../bridge/ask.ts";
import { Button } from "../../primitives/button.tsx";
import { IconButton } from "../../primitives/icon-button.tsx";
import { Moment } from "../../primitives/moment.tsx";
import { useDatastores } from "../../queries/datastores.ts";
import { useVault } from "../../queries/vault-context.ts";
import { kindOf } from "../../sources/datasource-kinds.ts";
import { updateByHand } from "../import-runs.ts";
import { nameOfPath } from "../recognise-export.ts";
import { useChosenSources } from "./chosen-sources.ts";
import { SourceRow } from "./source-row.tsx";
import { TargetMenu } from "./target-menu.tsx";
import { UpdateButton } from "./update-button.tsx";
import { useDiscoveryRequest } from "./use-scan.ts";

/** Whether a click can have it imported. */
export const isImportable = ({ state, apply_status: status, ignored }: ReportedFinding): boolean =>
  !ignored && (state === "new" || state === "update") && (status === "pending" || status === "failed");

/** Its import is told of elsewhere. */
export const isTakenUp = ({ apply_status: status }: ReportedFinding): boolean =>
  status === "queued" || status === "importing" || status === "done";

/**
 * Cuts the last segment with either kind of slash: "/home/docs/notes.zip" becomes "/home/docs".
 * The name is shown separately.
 */
const folderOf = (path: string): string => path.replace(/[\\/][^\\/]+$/, "");

/** A file that was found in the user's folders. */
export function FindingRow({ finding }: { finding: ReportedFinding }) {
  const { _id: findingId, scan_id: scanId, datasource, source_path: path, state, ignored } = finding;
  const { findingIds, chooseFindings } = useChosenSources(scanId);
  // Ids are numbered within one search, so this holds only for the choice that belongs to scanId.
  const isChosen = findingIds.includes(findingId);
  const ignore = useDiscoveryRequest<{ findingId: number; ignored: boolean }>(
    (request) => ask(SourceDiscoveryIpcChannel.SET_FINDING_IGNORED, request),
    "That could not be noted.",
  );
  const name = nameOfPath(path);
  const { id: vaultId } = useVault();
  const holder = useHolder(finding);
  // Ignored findings are never importable, so their row has no selection control.
  const canImport = isImportable(finding);
  // The finding leaves the choice before the request is sent. An ignored row offers no way to
  // untick it, so it would otherwise stay chosen and be imported with the rest.
  const setIgnored = (next: boolean) => {
    chooseFindings([findingId], false);
    ignore.mutate({ findingId, ignored: next });
  };
  return (
    <SourceRow
      kind={datasource}
      name={name}
      path={folderOf(path)}
      selection={canImport ? { isChosen, onChange: (next) => chooseFindings([findingId], next) } : undefined}
      actions={
        ignored ? (
          <Button size="small" aria-label={`Show “${name}” again`} onClick={() => setIgnored(false)}>
            Show again
          </Button>
        ) : (
          <>
            {state === "choose" && <TargetMenu finding={finding} />}
            {holder && (
              <UpdateButton datastore={holder} onUpdate={() => updateWith(findingId, holder, vaultId)} />
            )}
            {(canImport || state === "choose") && (
              <IconButton icon={EyeOff} label={`Ignore “${name}”`} onClick={() => setIgnored(true)} />
            )}
          </>
        )
      }
    >
      {kindOf(datasource).name}, {formatBytes(finding.size_bytes)}, changed <Moment at={finding.mtime_ms} />.{" "}
      {describeState(finding)}
    </SourceRow>
  );
}

/** The source that was made from the file, however it was imported. What has changed is chosen for its update. */
function useHolder({ state, target_datastore_guid: target }: ReportedFinding): UiDatastore | undefined {
  // This hook has to run before the early return, because React needs the same hooks in the same
  // order on each render.
  const datastores = useDatastores().data;
  // Other states have no holder and so no update button: a changed finding is ticked instead, and
  // one in "choose" first needs a target.
  if (state !== "unchanged") return undefined;
  // A source that is gone or not active gives undefined, which hides the button as well.
  return datastores?.find(({ guid, status }) => guid === target && status === "active");
}

/**
 * Resolves to undefined, which is what the button takes to mean that there is no reason for
 * failure to show. A request that rejects is passed on to the caller.
 */
async function updateWith(findingId: number, { guid }: UiDatastore, vaultId: string): Promise<undefined> {
  await updateByHand(guid, () => ask(SourceDiscoveryIpcChannel.UPDATE_FINDING, { vaultId, findingId }));
}

function describeState({
  apply_status: status,
  error,
  state,
  target_datastore_name: target,
}: ReportedFinding): string {
  // A failure comes before the state, since a finding that failed is still "new" or "update" and
  // its row should say why it can be tried again.
  if (status === "failed") return describeFailure(error ?? "");
  if (state === "choose") return "This vault holds the same, from another place.";
  // A new finding needs no sentence, and a changed one gets its sentence only if the name of its
  // target is known.
  return target && state === "update" ? `It will update “${target}”.` : "";
}

/**
 * Two exact messages get wording of their own, so they must match what the main process stores.
 * For others only the leading dispatch prefix is removed: "Source discovery dispatch rejected:
 * File is locked" is shown as "Its import failed. File is locked".
 */
function describeFailure(error: string): string {
  if (error === "interrupted") return "Its import was interrupted.";
  if (error === "Import cancelled") return "Its import was cancelled.";
  return `Its import failed. ${error.replace(/^Source discovery dispatch rejected: /, "")}`;
}

/*
 * Draws the row of one home, the data a program keeps on this computer, and holds the steps that
 * import or update it. A home without a source can be ticked for a joint import or taken to its
 * own form, and one with a source can be updated. Assistants are resynced by a request of their
 * own, while the rest pass through importHome, which the joint import uses too. Ticks are kept in
 * the shared choice for the given search, where homes are told apart by path.
 */
import { useQuery } from "@tanstack/react-query";
import { V2TestIpcChannel } from "../../../../../shared/channels/import.ts";
import type { UiDatastore } from "../../../../../shared/data-grid/ui-datastore.ts";
import { LOCAL_AI_PLUGIN_IDS } from "../../../../../shared/imports/local-ai.ts";
import { ask, askForOutcome } from "../../bridge/ask.ts";
import { Button } from "../../primitives/button.tsx";
import { Moment } from "../../primitives/moment.tsx";
import { QueryFamily } from "../../queries/query-family.ts";
import { useVault } from "../../queries/vault-context.ts";
import { goTo } from "../../routing/route.ts";
import { kindOf } from "../../sources/datasource-kinds.ts";
import type { AppHome } from "../app-homes.ts";
import { draftStore, EMPTY_DRAFT } from "../import-draft.ts";
import { updateByHand } from "../import-runs.ts";
import { findImporter } from "../importers.ts";
import { nameOfPath } from "../recognise-export.ts";
import { startImport } from "../start-import.ts";
import { useChosenSources } from "./chosen-sources.ts";
import { SourceRow } from "./source-row.tsx";
import { UpdateButton } from "./update-button.tsx";

/**
 * Falls back to the name of the kind only if the home has none; an empty name would be kept, as ??
 * replaces just null and undefined.
 */
export const nameOfHome = ({ name, kind }: AppHome): string => name ?? kindOf(kind).name;

const isAssistant = (kind: string): boolean => LOCAL_AI_PLUGIN_IDS.some((id) => id === kind);

interface HomeRowProps {
  readonly scanId: number;
  readonly home: AppHome;
  /** That which follows it. */
  readonly datastore: UiDatastore | undefined;
}

/** What an assistant, a browser or a phone keeps on this computer, whether it is in the vault already or not. */
export function HomeRow({ scanId, home, datastore }: HomeRowProps) {
  const { kind, path } = home;
  const { id: vaultId } = useVault();
  const { homes, chooseHomes } = useChosenSources(scanId);
  // Compared by path and not by identity, because a new look at the computer can give new objects
  // for the same homes.
  const isChosen = homes.some((each) => each.path === path);
  return (
    <SourceRow
      kind={kind}
      name={datastore?.name ?? nameOfHome(home)}
      path={path}
      selection={datastore ? undefined : { isChosen, onChange: (next) => chooseHomes([home], next) }}
      actions={
        datastore ? (
          <UpdateButton datastore={datastore} onUpdate={() => bringUpToDate(home, datastore, vaultId)} />
        ) : (
          <ImportHomeButton home={home} />
        )
      }
    >
      {!datastore ? (
        findImporter(kind)?.guide.brings
      ) : isAssistant(kind) ? (
        <LastSync datastore={datastore} />
      ) : (
        "Kept in this vault."
      )}
    </SourceRow>
  );
}

/** Leads to its form, where more can be said about it. */
const ImportHomeButton = ({ home: { kind, name, path } }: { home: AppHome }) => (
  <Button
    size="small"
    aria-label={isAssistant(kind) ? `Import the sessions of ${kindOf(kind).name}` : `Import “${name}”`}
    onClick={() => {
      // The draft must be in place before the form opens. Building it from the empty one drops
      // paths and settings left from an earlier import.
      draftStore.set({ ...EMPTY_DRAFT, paths: [path] });
      goTo("/imports/new", { kind });
    }}
  >
    Import
  </Button>
);

function LastSync({ datastore: { guid } }: { datastore: UiDatastore }) {
  const { id: vaultId } = useVault();
  const { data } = useQuery({
    queryKey: [QueryFamily.CONTENT, vaultId, "sync-status", guid],
    queryFn: () => ask(V2TestIpcChannel.LOCAL_AI_GET_SYNC_STATUS, { datastoreId: guid }),
  });
  // Renders nothing until an answer is there, then tells a source that was never synced from one
  // that has a time.
  if (!data?.lastSyncAt) return data && "It has not been brought up to date yet.";
  const { lastSyncAt, lastSyncStatus, changedCount } = data;
  if (lastSyncStatus === "failed") {
    return (
      <>
        The last update failed <Moment at={lastSyncAt} />.
      </>
    );
  }
  // A count of changes above zero is not mentioned; only a sync that found none is pointed out.
  return (
    <>
      Brought up to date <Moment at={lastSyncAt} />.{changedCount === 0 && " Nothing had changed."}
    </>
  );
}

/** Gives the reason if it can't be done. */
async function bringUpToDate(
  home: AppHome,
  datastore: UiDatastore,
  vaultId: string,
): Promise<string | undefined> {
  const { guid } = datastore;
  // Imports the same path once more into the existing source, under its present name. Errors on
  // this way are thrown, not returned.
  if (!isAssistant(home.kind)) {
    await importHome(home, vaultId, datastore, datastore.name);
    return undefined;
  }
  // The resync runs inside updateByHand, under the guid of the source it concerns.
  const { success, error = "" } = await updateByHand(guid, () =>
    askForOutcome(V2TestIpcChannel.LOCAL_AI_RESYNC, { datastoreId: guid }),
  );
  // A failure without a message gives an empty string and not undefined, so a caller must compare
  // with undefined to notice it.
  return success ? undefined : error;
}

/**
 * Shared by a first import and an update: without a datastore the home becomes a new source called
 * datastoreName, with one it is imported into that source and keeps its description.
 */
export async function importHome(
  { kind, path, isFile, settings }: AppHome,
  vaultId: string,
  datastore: UiDatastore | undefined,
  datastoreName: string,
): Promise<void> {
  // A home may be a single file or a folder, and isDirectory follows from isFile; an unset isFile
  // means a folder. The size isn't measured here, so it is 0.
  const file = { path, name: nameOfPath(path), size: 0, isDirectory: !isFile };
  const datastoreDescription = datastore?.description ?? "";
  // settings is left out entirely if the home has none, so startImport sees no key with an
  // undefined value.
  await startImport({
    vaultId,
    datastore,
    file,
    datasourceName: kind,
    datastoreName,
    datastoreDescription,
    ...(settings && { settings }),
  });
}

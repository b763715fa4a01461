/*
 * Lists the data that programs keep on this computer and pairs each find with the vault's source
 * for it. A find without a source gets a button that fills the import draft and opens the form;
 * one with a source gets a button that updates it. Assistants are updated by a resync request and
 * have a sync status to show, while the other kinds go through startImport again with their
 * existing source. Runs in the shared run store keep the update button busy and decide who reports
 * a failure.
 */
import { useMutation, useQuery } from "@tanstack/react-query";
import { V2TestIpcChannel } from "../../../../shared/channels/import.ts";
import type { UiDatastore } from "../../../../shared/data-grid/ui-datastore.ts";
import {
  LOCAL_AI_PLUGIN_IDS,
  type LocalAiResyncResponse,
  type LocalAiSyncStatus,
} from "../../../../shared/imports/local-ai.ts";
import { ask } from "../bridge/ask.ts";
import { useStore } from "../bridge/store.ts";
import { countOf } from "../formats/numbers.ts";
import { notify } from "../notifications/notify.ts";
import { Button } from "../primitives/button.tsx";
import { Moment } from "../primitives/moment.tsx";
import { explainBriefly } from "../problems/explain-problem.ts";
import { useDatastores } from "../queries/datastores.ts";
import { QueryFamily } from "../queries/query-family.ts";
import { useVault } from "../queries/vault-context.ts";
import { goTo } from "../routing/route.ts";
import { kindOf } from "../sources/datasource-kinds.ts";
import { type AppHome, useAppHomes } from "./app-homes.ts";
import { draftStore, EMPTY_DRAFT } from "./import-draft.ts";
import { datastoreGuidOf, isActive } from "./import-run.ts";
import { runStore } from "./import-runs.ts";
import { nameOfPath } from "./recognise-export.ts";
import { startImport } from "./start-import.ts";

/** What assistants, browsers and phones keep on this computer, whether it is in the vault already or not. */
export function FoundHomes() {
  const homes = useAppHomes();
  const datastores = useDatastores().data;
  // Waits for the vault's sources as well, since without them each home would be offered for
  // import even if the vault has it.
  if (homes.length === 0 || !datastores) return null;
  return (
    <section aria-labelledby="found-homes" className="mb-9">
      <h2 id="found-homes" className="mb-1 font-semibold">
        Found on this computer
      </h2>
      <ul className="-mx-3">
        {homes.map((home) => (
          <FoundHome key={home.path} home={home} datastore={datastores.find((each) => holds(each, home))} />
        ))}
      </ul>
    </section>
  );
}

/**
 * Kind and path must both match exactly, and the source must be active. A home whose source has
 * another status counts as not in the vault and can be imported again.
 */
const holds = ({ datasourceName, sourceUri, status }: UiDatastore, { kind, path }: AppHome): boolean =>
  datasourceName === kind && sourceUri === path && status === "active";

const isAssistant = (kind: string): boolean => LOCAL_AI_PLUGIN_IDS.some((id) => id === kind);

function FoundHome({ home, datastore }: { home: AppHome; datastore: UiDatastore | undefined }) {
  const { kind, path } = home;
  const { icon: Icon, name } = kindOf(kind);
  return (
    <li className="flex items-start gap-3 px-3 py-2.5">
      <Icon aria-hidden className="mt-0.5 size-4 shrink-0 text-text-tertiary" />
      <div className="min-w-0 flex-1">
        <p className="flex items-baseline gap-2.5">
          <span className="truncate font-medium">{datastore?.name ?? home.name ?? name}</span>
          <span className="min-w-0 flex-1 truncate text-text-tertiary" title={path}>
            {path}
          </span>
        </p>
        <p className="text-text-secondary">
          {!isAssistant(kind) ? (
            `They are ${datastore ? "in this vault" : "not in this vault yet"}.`
          ) : datastore ? (
            <LastSync datastore={datastore} />
          ) : (
            "Its sessions are not in this vault yet."
          )}
        </p>
      </div>
      {datastore ? (
        <SyncButton home={home} datastore={datastore} />
      ) : (
        <Button
          size="small"
          aria-label={!isAssistant(kind) ? `Import “${home.name}”` : `Import the sessions of ${name}`}
          onClick={() => {
            // Starts from the empty draft so that nothing of an earlier one is carried over, and
            // is set before the route changes so that the form finds the path when it opens.
            draftStore.set({ ...EMPTY_DRAFT, paths: [path] });
            goTo("/imports/new", { kind });
          }}
          className="self-center"
        >
          Import
        </Button>
      )}
    </li>
  );
}

function LastSync({ datastore: { guid } }: { datastore: UiDatastore }) {
  const { id: vaultId } = useVault();
  // The key starts with the content family and the vault, so the status is kept apart for each
  // vault and source.
  const { data } = useQuery({
    queryKey: [QueryFamily.CONTENT, vaultId, "sync-status", guid],
    queryFn: () => ask<LocalAiSyncStatus>(V2TestIpcChannel.LOCAL_AI_GET_SYNC_STATUS, { datastoreId: guid }),
  });
  // Without an answer this shows nothing; only an answer that lacks a time yields the sentence.
  if (!data?.lastSyncAt) return data && "It has not been brought up to date yet.";
  const { lastSyncAt, lastSyncStatus, changedCount } = data;
  if (lastSyncStatus === "failed") {
    return (
      <>
        The last update failed <Moment at={lastSyncAt} />.
      </>
    );
  }
  return (
    <>
      Brought up to date <Moment at={lastSyncAt} />
      {changedCount > 0 ? `, with ${countOf(changedCount, "change")}.` : ". Nothing had changed."}
    </>
  );
}

function SyncButton({ home, datastore }: { home: AppHome; datastore: UiDatastore }) {
  const { id: vaultId } = useVault();
  const { guid, name } = datastore;
  // Runs are matched by the source they write to, so the button is also busy when an import of
  // this source was begun elsewhere.
  const runs = useStore(runStore).filter((run) => datastoreGuidOf(run) === guid);
  const update = useMutation({
    mutationFn: () => bringUpToDate(home, datastore, vaultId),
    // The returned time reaches onSuccess as its third argument. It tells runs begun by this click
    // from older ones of the same source.
    onMutate: () => Date.now(),
    onSuccess({ success, error = "" }, _request, startedAt) {
      // An import that was begun tells of its end by itself, also after nobody waits for it any more.
      const isTold = runStore.value.some(
        (run) => datastoreGuidOf(run) === guid && run.startedAt >= startedAt,
      );
      // Speaks up only if no run did. If the click came at 1000 and a run of this source started
      // at 1005, that run reports its own end and this message is left out.
      if (!success && !isTold) notify("error", `“${name}” could not be updated. ${error}`);
    },
    // Handles requests that throw. An answer that arrives but says it had no success is dealt with
    // in onSuccess.
    onError: (error) => notify("error", `“${name}” could not be updated. ${explainBriefly(error)}`),
  });
  return (
    <Button
      size="small"
      aria-label={`Update “${name}”`}
      busy={update.isPending || runs.some(isActive)}
      onClick={() => update.mutate()}
      className="self-center"
    >
      Update
    </Button>
  );
}

/**
 * Brings both ways of updating to one kind of answer, so that the mutation needs no cases of its
 * own.
 */
async function bringUpToDate(
  { kind, path, isFile, settings }: AppHome,
  datastore: UiDatastore,
  vaultId: string,
): Promise<LocalAiResyncResponse> {
  const { guid: datastoreId, name: datastoreName, description: datastoreDescription } = datastore;
  if (isAssistant(kind)) return ask(V2TestIpcChannel.LOCAL_AI_RESYNC, { datastoreId });
  // The home was found and not picked in a file dialog, so the entry is built by hand. Its size is
  // given as 0, not measured.
  const file = { path, name: nameOfPath(path), size: 0, isDirectory: !isFile };
  // Passing the source along with its present name and description keeps these as they are.
  // Settings are added only if the home has some, so the key is absent and not undefined
  // otherwise.
  await startImport({
    ...{ vaultId, datastore, file, datasourceName: kind, datastoreName, datastoreDescription },
    ...(settings && { settings }),
  });
  return { success: true };
}

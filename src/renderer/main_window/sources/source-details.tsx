import { useMutation } from "@tanstack/react-query";
import { BookOpen, Database, Ellipsis, Eye, FolderOpen, PencilLine, RefreshCw, Trash2 } from "lucide-react";
import { ShellIpcChannel } from "../../../../shared/channels/shell.ts";
import type { UiDatastore } from "../../../../shared/data-grid/ui-datastore.ts";
import { askToDo } from "../bridge/ask.ts";
import { useStore } from "../bridge/store.ts";
import { ActiveImport } from "../imports/active-import.tsx";
import { datastoreGuidOf, isActive } from "../imports/import-run.ts";
import { runStore } from "../imports/import-runs.ts";
import { repeatImport } from "../imports/start-import.ts";
import { notify } from "../notifications/notify.ts";
import { useCommands } from "../palette/commands.ts";
import { Button } from "../primitives/button.tsx";
import { EmptyState } from "../primitives/empty-state.tsx";
import { IconButton } from "../primitives/icon-button.tsx";
import { Menu } from "../primitives/menu.tsx";
import { Progress } from "../primitives/progress.tsx";
import { Screen } from "../primitives/screen.tsx";
import { SkeletonLines } from "../primitives/skeleton.tsx";
import { explainBriefly } from "../problems/explain-problem.ts";
import { Problem } from "../problems/problem.tsx";
import { useDatastores } from "../queries/datastores.ts";
import { useVault } from "../queries/vault-context.ts";
import { goTo, hrefTo } from "../routing/route.ts";
import { useChangeAccess, useClosedToAssistant } from "./ai-access.ts";
import { AssistantAccess } from "./assistant-access.tsx";
import { describeSource, renameSource } from "./change-source.ts";
import { deletionStore } from "./deletions.ts";
import { EditableText } from "./editable-text.tsx";
import { IconPicker } from "./icon-picker.tsx";
import { Section } from "./section.tsx";
import { SourceFacts } from "./source-facts.tsx";
import { SourceFiles } from "./source-files.tsx";
import { SourceHistory } from "./source-history.tsx";
import { askToDelete, sourceQuestion } from "./source-menu.ts";
import { useSourceState } from "./use-source-state.ts";

export function SourceDetails({ id }: { id: string }) {
  const { data: datastores, isError, error, refetch } = useDatastores();
  const datastore = datastores?.find(({ _id }) => String(_id) === id);
  if (datastore) return <Details datastore={datastore} />;
  if (datastores) return <NotFound />;
  return (
    <Screen title="Source">
      {isError ? (
        <Problem what="The source could not be read." error={error} onRetry={refetch} />
      ) : (
        <SkeletonLines />
      )}
    </Screen>
  );
}

const NotFound = () => (
  <EmptyState
    icon={Database}
    title="This source is not in the vault"
    actions={
      <a href={hrefTo("/sources")} className="text-text-link underline underline-offset-2">
        All sources
      </a>
    }
  >
    It was deleted, or belongs to another vault.
  </EmptyState>
);

function Details({ datastore }: { datastore: UiDatastore }) {
  const { _id, guid, name, description } = datastore;
  const vault = useVault();
  const state = useSourceState(datastore);
  const isGoing = state?.kind === "deleting" || state?.kind === "half-deleted";
  const read = () => goTo(`/browse/${_id}`);
  const update = () => goTo("/imports/new", { source: _id });
  const showFolder = () => {
    const target = { type: "virtual", vaultId: vault.id, datastoreGuid: guid };
    askToDo(ShellIpcChannel.OPEN_FOLDER, { target }).catch((error: unknown) =>
      notify("error", `The folder could not be opened. ${explainBriefly(error)}`),
    );
  };
  const remove = () => askToDelete([datastore]);
  useDetailsCommands(datastore, isGoing ? { remove } : { read, update, showFolder, remove });
  return (
    <Screen
      title={name}
      heading={
        <span className="flex items-center gap-3">
          <IconPicker datastore={datastore} />
          <span className="min-w-0 flex-1 pl-1.5">
            <EditableText
              key={guid}
              label="Name"
              value={name}
              isRequired
              draftKey={`${guid}:name`}
              onSave={(text) => renameSource(vault.id, datastore, text)}
            />
          </span>
        </span>
      }
      actions={
        <>
          {!state && (
            <Button icon={RefreshCw} onClick={update}>
              Update
            </Button>
          )}
          {!isGoing && (
            <Button kind="primary" icon={BookOpen} onClick={read}>
              Read
            </Button>
          )}
          <Menu
            groups={[
              [{ label: "Show its folder on disk", icon: FolderOpen, onSelect: showFolder }],
              [{ label: "Delete source", icon: Trash2, danger: true, onSelect: remove }],
            ]}
          >
            <IconButton icon={Ellipsis} label="More" />
          </Menu>
        </>
      }
    >
      <div className="-mt-2 mb-6 max-w-2xl text-base text-text-secondary">
        <EditableText
          key={guid}
          label="Description"
          value={description}
          placeholder="Add a description"
          isMultiline
          draftKey={`${guid}:description`}
          onSave={(text) => describeSource(vault.id, datastore, text)}
        />
      </div>
      <StateNotice datastore={datastore} onUpdate={update} />
      <div className="grid gap-x-14 gap-y-10 lg:grid-cols-[minmax(0,1fr)_18rem]">
        <div className="flex flex-col gap-8 lg:order-last">
          <Section title="About">
            <SourceFacts datastore={datastore} />
          </Section>
          <Section title="Assistant">
            <AssistantAccess datastore={datastore} />
          </Section>
        </div>
        <div className="flex min-w-0 flex-col gap-10">
          <SourceHistory datastore={datastore} />
          <SourceFiles datastore={datastore} />
        </div>
      </div>
    </Screen>
  );
}

/** What goes on with the source, or went wrong, and what can be done about it. */
function StateNotice({ datastore, onUpdate }: { datastore: UiDatastore; onUpdate: () => void }) {
  const state = useSourceState(datastore);
  const percentage = useStore(deletionStore).running.get(datastore.guid);
  const runs = useStore(runStore).filter((each) => datastoreGuidOf(each) === datastore.guid);
  const run = runs.find(isActive) ?? runs[0];
  const continuation = useMutation({ mutationFn: repeatImport });
  if (!state) return null;
  const notice = "mb-8 rounded-lg bg-surface-1 p-3.5";
  switch (state.kind) {
    case "deleting":
      return (
        <div role="status" className={notice}>
          <p className="mb-2.5 font-medium">{state.label}</p>
          <Progress label="Deleting" value={percentage} />
          <p className="mt-2.5 text-text-secondary">It goes on when you leave this screen.</p>
        </div>
      );
    case "importing":
      return (
        <div className={notice}>
          <ul>{run && <ActiveImport run={run} />}</ul>
        </div>
      );
    case "half-deleted":
      return (
        <div className={notice}>
          <p className="font-medium">A part of this source is deleted</p>
          <p className="mt-0.5 mb-3 text-text-secondary">
            The deletion was interrupted. It is taken up again when Kestrune starts, or now if you want.
          </p>
          <Button size="small" icon={Trash2} onClick={() => askToDelete([datastore])}>
            Delete the rest
          </Button>
        </div>
      );
    case "incomplete":
      return (
        <div className={notice}>
          <p className="font-medium">This source is not complete</p>
          <p className="mt-0.5 mb-3 text-text-secondary">
            Its import was interrupted. What had arrived can be read, the rest comes when you continue.
          </p>
          <Button
            size="small"
            icon={RefreshCw}
            busy={continuation.isPending}
            onClick={() => (run ? continuation.mutate(run) : onUpdate())}
          >
            Continue the import
          </Button>
        </div>
      );
  }
}

interface DetailsActions {
  readonly read?: () => void;
  readonly update?: () => void;
  readonly showFolder?: () => void;
  readonly remove: () => void;
}

function useDetailsCommands(
  datastore: UiDatastore,
  { read, update, showFolder, remove }: DetailsActions,
): void {
  const closed = useClosedToAssistant();
  const changeAccess = useChangeAccess();
  const { _id, datasourceId } = datastore;
  const isKindClosed = closed?.kinds.has(datasourceId) ?? true;
  const mayRead = !closed?.sources.has(_id);
  const group = "This source";
  useCommands([
    ...(read ? [{ id: "source-read", title: "Read this source", group, icon: BookOpen, run: read }] : []),
    ...(update
      ? [
          {
            ...{ id: "source-update", title: "Update this source with a new export", group, icon: RefreshCw },
            run: update,
          },
          {
            ...{ id: "source-rename", title: "Rename this source", group, icon: PencilLine },
            run: () => sourceQuestion.set({ kind: "rename", datastores: [datastore] }),
          },
        ]
      : []),
    ...(isKindClosed
      ? []
      : [
          {
            ...{ id: "source-access", group, icon: Eye },
            title: mayRead ? "Keep this source from the assistant" : "Let the assistant read this source",
            run: () => changeAccess({ of: "sources", ids: [_id], mayRead: !mayRead }),
          },
        ]),
    ...(showFolder
      ? [
          {
            ...{ id: "source-folder", title: "Show this source’s folder on disk", group, icon: FolderOpen },
            run: showFolder,
          },
        ]
      : []),
    { id: "source-delete", title: "Delete this source", group, icon: Trash2, run: remove },
  ]);
}

import { BookOpen, FolderKanban, Info, Pencil, RefreshCw, RotateCcw, Trash2 } from "lucide-react";
import type { UiDatastore } from "../../../../shared/data-grid/ui-datastore.ts";
import { askWithin } from "../ask/composer/ask-about.ts";
import { Store } from "../bridge/store.ts";
import { exportThis } from "../exports/export-request.ts";
import { findImporter } from "../imports/importers.ts";
import type { MenuGroups } from "../primitives/menu.tsx";
import { askAboutProject } from "../projects/project-question.ts";
import { goTo } from "../routing/route.ts";

/** What the user is asked about sources, wherever they chose it. */
export type SourceQuestion = { readonly datastores: readonly UiDatastore[] } & (
  | { readonly kind: "rename" | "read-anew" | "delete" }
  | { readonly kind: "go-back"; readonly past: PastState }
);

/** How a source was after one of its events. */
export interface PastState {
  readonly sequence: number;
  /** When it arose, if that is known. */
  readonly ctime: number | null;
  /** Schedules that were paused when the source left this state. They go on once it is back. */
  readonly pausedTaskIds?: readonly string[];
}

export const sourceQuestion = new Store<SourceQuestion | null>(null);

export const askToDelete = (datastores: readonly UiDatastore[]): void =>
  sourceQuestion.set({ kind: "delete", datastores });

export const askToGoBack = (datastore: UiDatastore, past: PastState): void =>
  sourceQuestion.set({ kind: "go-back", datastores: [datastore], past });

export const askToReadAnew = (datastore: UiDatastore): void =>
  sourceQuestion.set({ kind: "read-anew", datastores: [datastore] });

/** Whether there is an import of it that is done, and an importer that could do it again. */
export const canBeReadAnew = ({ datasourceName, status }: UiDatastore): boolean =>
  status === "active" && findImporter(datasourceName) !== undefined;

/** What can be done with a source from every list that shows it. */
export function sourceMenu(datastore: UiDatastore): MenuGroups {
  const { _id, status } = datastore;
  const isGoing = status === "deleting";
  return [
    [
      { label: "Read", icon: BookOpen, disabled: isGoing, onSelect: () => goTo(`/browse/${_id}`) },
      { ...askWithin({ kind: "sources", ids: [_id] }), disabled: isGoing },
      { label: "Details", icon: Info, onSelect: () => goTo(`/sources/${_id}`) },
      {
        ...{ label: "New project about this", icon: FolderKanban, disabled: isGoing },
        onSelect: () => askAboutProject({ kind: "create", source: datastore }),
      },
    ],
    [
      {
        ...{ label: "Rename", icon: Pencil, disabled: isGoing },
        onSelect: () => sourceQuestion.set({ kind: "rename", datastores: [datastore] }),
      },
      {
        ...{ label: "Update", icon: RefreshCw, disabled: status !== "active" },
        onSelect: () => goTo("/imports/new", { source: _id }),
      },
      {
        ...{ label: "Read anew", icon: RotateCcw, disabled: !canBeReadAnew(datastore) },
        onSelect: () => askToReadAnew(datastore),
      },
      { ...exportThis({ datastore }), disabled: isGoing },
    ],
    [{ label: "Delete", icon: Trash2, danger: true, onSelect: () => askToDelete([datastore]) }],
  ];
}

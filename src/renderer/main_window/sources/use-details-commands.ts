import { BookOpen, Eye, FolderOpen, FolderOutput, Pencil, RefreshCw, RotateCcw, Trash2 } from "lucide-react";
import type { UiDatastore } from "../../../../shared/data-grid/ui-datastore.ts";
import { exportRequest } from "../exports/export-request.ts";
import { type Command, useCommands } from "../palette/commands.ts";
import { useChangeAccess, useClosedToAssistant } from "./ai-access.ts";
import { sourceQuestion } from "./source-menu.ts";

/** What can't be done now is left out. */
interface DetailsActions {
  readonly read?: (() => void) | undefined;
  readonly update?: (() => void) | undefined;
  readonly readAnew?: (() => void) | undefined;
  readonly showFolder: () => void;
  readonly remove: () => void;
}

/** What the screen of one source offers. */
export function useDetailsCommands(datastore: UiDatastore, actions: DetailsActions): void {
  const closed = useClosedToAssistant();
  const changeAccess = useChangeAccess();
  const { _id, datasourceId } = datastore;
  const { read, update, readAnew, showFolder, remove } = actions;
  const mayRead = !closed?.sources.has(_id);
  const commands: readonly (Omit<Command, "group"> | false | undefined)[] = [
    read && { id: "source-read", title: "Read this source", icon: BookOpen, run: read },
    update && {
      ...{ id: "source-update", title: "Update this source with a new export", icon: RefreshCw },
      run: update,
    },
    readAnew && { id: "source-read-anew", title: "Read this source anew", icon: RotateCcw, run: readAnew },
    read && {
      ...{ id: "source-rename", title: "Rename this source", icon: Pencil },
      run: () => sourceQuestion.set({ kind: "rename", datastores: [datastore] }),
    },
    read && {
      ...{ id: "source-export", title: "Export this source", icon: FolderOutput },
      run: () => exportRequest.set({ datastore }),
    },
    closed &&
      !closed.kinds.has(datasourceId) && {
        ...{ id: "source-access", icon: Eye },
        title: mayRead ? "Keep this source from the assistant" : "Let the assistant read this source",
        run: () => changeAccess({ of: "sources", ids: [_id], mayRead: !mayRead }),
      },
    {
      ...{ id: "source-folder", title: "Show this source’s folder on disk", icon: FolderOpen },
      run: showFolder,
    },
    { id: "source-delete", title: "Delete this source", icon: Trash2, run: remove },
  ];
  useCommands(commands.flatMap((command) => (command ? [{ ...command, group: "This source" }] : [])));
}

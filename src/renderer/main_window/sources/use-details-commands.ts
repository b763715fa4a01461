/*
 * Puts one command into the palette that flips whether the assistant may read the source, titled
 * after what it would do now.
 */
import { Eye } from "lucide-react";
import type { UiDatastore } from "../../../../shared/data-grid/ui-datastore.ts";
import { useCommands } from "../palette/commands.ts";
import { useChangeAccess, useClosedToAssistant } from "./ai-access.ts";

/** Whether the assistant may read the source that is shown. */
export function useDetailsCommands({ _id, datasourceId }: UiDatastore): void {
  const closed = useClosedToAssistant();
  const changeAccess = useChangeAccess();
  const mayRead = !closed?.sources.has(_id);
  const command = {
    ...{ id: "source-access", group: "This source", icon: Eye },
    title: mayRead ? "Keep this source from the assistant" : "Let the assistant read this source",
    run: () => changeAccess({ of: "sources", ids: [_id], mayRead: !mayRead }),
  };
  // The hook is called in any case, with an empty list while the access isn't known or when the
  // whole kind of the source is closed.
  useCommands(closed && !closed.kinds.has(datasourceId) ? [command] : []);
}

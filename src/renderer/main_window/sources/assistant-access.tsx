import type { UiDatastore } from "../../../../shared/data-grid/ui-datastore.ts";
import { Button } from "../primitives/button.tsx";
import { Skeleton } from "../primitives/skeleton.tsx";
import { Switch } from "../primitives/switch.tsx";
import { changeAccess, useClosedToAssistant } from "./ai-access.ts";
import { kindOf } from "./datasource-kinds.ts";

/** Says what it means that the assistant may read a source, and lets the user decide it. */
export function AssistantAccess({
  datastore: { _id, datasourceId, datasourceName },
}: {
  datastore: UiDatastore;
}) {
  const closed = useClosedToAssistant();
  if (!closed) return <Skeleton className="h-20" />;
  const kind = kindOf(datasourceName).name;
  if (closed.kinds.has(datasourceId)) {
    return (
      <div>
        <p className="font-medium">The assistant can’t read this source</p>
        <p className="mt-0.5 mb-3 text-text-tertiary">
          You keep everything from {kind} to yourself. For the assistant these sources don’t exist.
        </p>
        <Button
          size="small"
          onClick={() => changeAccess({ of: "kinds", ids: [datasourceId], mayRead: true })}
        >
          Let it read {kind} sources
        </Button>
      </div>
    );
  }
  const mayRead = !closed.sources.has(_id);
  return (
    <Switch
      label="The assistant may read this"
      hint={
        mayRead
          ? "It can search this source and quote from it. What it reads goes to the AI model that you have chosen."
          : "For the assistant this source doesn’t exist. Nothing in it is sent to an AI model."
      }
      checked={mayRead}
      onChange={(next) => changeAccess({ of: "sources", ids: [_id], mayRead: next })}
    />
  );
}

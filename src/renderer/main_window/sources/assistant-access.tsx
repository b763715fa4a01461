/*
 * Tells on the page of a source whether the assistant may read it, in one of three forms. A closed
 * kind offers to open the whole kind, an access that can't be changed shows its reason, and
 * otherwise there is a switch. The state comes from the cached sets, and changes go back there
 * through changeAccess.
 */
import { explainFixedAccess } from "../../../../shared/augmentation/derived-sources.ts";
import type { UiDatastore } from "../../../../shared/data-grid/ui-datastore.ts";
import { Button } from "../primitives/button.tsx";
import { Skeleton } from "../primitives/skeleton.tsx";
import { Switch } from "../primitives/switch.tsx";
import { changeAccess, useClosedToAssistant } from "./ai-access.ts";
import { kindOf } from "./datasource-kinds.ts";

/** Says what it means that the assistant may read a source, and lets the user decide it. */
export function AssistantAccess({ datastore }: { datastore: UiDatastore }) {
  const { _id, datasourceId, datasourceName } = datastore;
  const closed = useClosedToAssistant();
  if (!closed) return <Skeleton className="h-20" />;
  const kind = kindOf(datasourceName).name;
  // Comes before the switch, which would have no effect while the kind is closed. The button opens
  // the kind for all its sources, but those closed one by one stay closed.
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
  // Closed kinds have returned above, so the source's own entry decides alone.
  const mayRead = !closed.sources.has(_id);
  // Asks about the state that the switch would bring, not the present one.
  const obstacle = explainFixedAccess(datastore, mayRead ? "denied" : "allowed");
  if (obstacle) {
    return (
      <div>
        <p className="font-medium">
          {mayRead ? "The assistant may read this" : "The assistant can’t read this source"}
        </p>
        <p className="mt-0.5 text-text-tertiary">{obstacle}</p>
      </div>
    );
  }
  // The switch holds no state: its new value goes into the cached sets and returns from there as
  // mayRead. After a failed request, the sets are read again and it shows what is stored.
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

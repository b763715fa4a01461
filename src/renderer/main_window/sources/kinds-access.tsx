/*
 * Groups the sources by kind and gives each kind a switch. The switches hold no state of their
 * own: they show what `useClosedToAssistant` returns, and a flip goes to `changeAccess`.
 */
import { Eye } from "lucide-react";
import { DERIVED_DATASOURCE } from "../../../../shared/augmentation/derived-sources.ts";
import type { UiDatastore } from "../../../../shared/data-grid/ui-datastore.ts";
import { countOf } from "../formats/numbers.ts";
import { Button } from "../primitives/button.tsx";
import { Popover } from "../primitives/popover.tsx";
import { Switch } from "../primitives/switch.tsx";
import { changeAccess, useClosedToAssistant } from "./ai-access.ts";
import { kindOf } from "./datasource-kinds.ts";

/** What may be read of derived texts is decided at the sources from which they came. */
const isDecidedByKind = ({ datasourceName }: UiDatastore): boolean => datasourceName !== DERIVED_DATASOURCE;

/** Opens or closes all sources of a kind to the assistant, also those that are imported later. */
export function KindsAccess({ datastores }: { datastores: readonly UiDatastore[] }) {
  // Undefined as long as the settings aren't known. The switches are then off and disabled, so
  // that nobody takes an unknown setting for an open one or changes it blindly.
  const closed = useClosedToAssistant();
  // A group exists only through a source in it, so `first` is always there below, and the count is
  // the others plus one.
  const kinds = [...Map.groupBy(datastores.filter(isDecidedByKind), ({ datasourceId }) => datasourceId)];
  // Counts only kinds that have a source here. If two kinds are closed and one of them has no
  // source, the button says "1 kept out".
  const closedCount = kinds.filter(([id]) => closed?.kinds.has(id)).length;
  return (
    <Popover
      label="What the assistant may read, by kind"
      className="w-80"
      trigger={
        <Button icon={Eye}>
          Assistant
          {closedCount > 0 && <span className="text-text-tertiary">{closedCount} kept out</span>}
        </Button>
      }
    >
      <p className="mb-3 text-text-secondary">
        Decide for all sources of a kind, also those that you import later.
      </p>
      <div className="flex flex-col gap-3">
        {kinds.map(([id, [first, ...others]]) => (
          <Switch
            key={id}
            label={kindOf(first!.datasourceName).name}
            hint={countOf(others.length + 1, "source")}
            checked={closed !== undefined && !closed.kinds.has(id)}
            disabled={!closed}
            onChange={(mayRead) => changeAccess({ of: "kinds", ids: [id], mayRead })}
          />
        ))}
      </div>
    </Popover>
  );
}

import { ChevronDown, Database } from "lucide-react";
import type { UiDatastore } from "../../../../shared/data-grid/ui-datastore.ts";
import { Button } from "../primitives/button.tsx";
import { Checkbox } from "../primitives/checkbox.tsx";
import { Popover } from "../primitives/popover.tsx";
import { useReadableDatastores } from "../queries/datastores.ts";
import { kindOf } from "../sources/datasource-kinds.ts";
import { DatastoreIcon } from "../sources/datastore-icon.tsx";
import { changeSearch, readSources, type SearchParams } from "./search-route.ts";

/** Narrows a search to some sources, or to all of a kind. */
export function SourceFilter({ params }: { params: SearchParams }) {
  const { data: datastores = [] } = useReadableDatastores();
  const chosen = new Set(readSources(params));
  if (datastores.length < 2 && chosen.size === 0) return null;
  const kinds = [...Map.groupBy(datastores, ({ datasourceName }) => datasourceName)];
  const [first] = datastores.filter(({ _id }) => chosen.has(_id));
  const label =
    chosen.size === 0 ? "All sources" : chosen.size === 1 && first ? first.name : `${chosen.size} sources`;
  const choose = (ids: readonly number[], isChosen: boolean) => {
    const next = isChosen
      ? new Set([...chosen, ...ids])
      : new Set([...chosen].filter((id) => !ids.includes(id)));
    changeSearch(params, { source: next.size < datastores.length ? [...next].join(",") : undefined });
  };
  return (
    <Popover
      label="Sources"
      className="w-72"
      trigger={
        <Button icon={Database} className="max-w-[min(12rem,60vw)]">
          <span className="truncate">{label}</span>
          <ChevronDown aria-hidden className="size-3.5 shrink-0 text-text-tertiary" />
        </Button>
      }
    >
      <div className="flex flex-col gap-3">
        {kinds.map(([name, ofKind]) => (
          <Kind
            key={name}
            name={name}
            datastores={ofKind}
            isAlone={kinds.length === 1}
            chosen={chosen}
            choose={choose}
          />
        ))}
        {chosen.size > 0 && (
          <Button size="small" onClick={() => changeSearch(params, { source: undefined })}>
            Search all sources
          </Button>
        )}
      </div>
    </Popover>
  );
}

interface KindProps {
  readonly name: string;
  readonly datastores: readonly UiDatastore[];
  readonly isAlone: boolean;
  readonly chosen: ReadonlySet<number>;
  readonly choose: (ids: readonly number[], isChosen: boolean) => void;
}

function Kind({ name, datastores, isAlone, chosen, choose }: KindProps) {
  const ids = datastores.map(({ _id }) => _id);
  const count = ids.filter((id) => chosen.has(id)).length;
  const hasHeading = !isAlone && datastores.length > 1;
  return (
    <div>
      {hasHeading && (
        <Choice
          label={`All of ${kindOf(name).name}`}
          isChosen={count === ids.length}
          isPartly={count > 0 && count < ids.length}
          onChange={(isChosen) => choose(ids, isChosen)}
        />
      )}
      <div className={hasHeading ? "pl-6" : undefined}>
        {datastores.map((datastore) => (
          <Choice
            key={datastore._id}
            label={datastore.name}
            datastore={datastore}
            isChosen={chosen.has(datastore._id)}
            onChange={(isChosen) => choose([datastore._id], isChosen)}
          />
        ))}
      </div>
    </div>
  );
}

interface ChoiceProps {
  readonly label: string;
  readonly datastore?: UiDatastore;
  readonly isChosen: boolean;
  readonly isPartly?: boolean;
  readonly onChange: (isChosen: boolean) => void;
}

function Choice({ label, datastore, isChosen, isPartly, onChange }: ChoiceProps) {
  return (
    // biome-ignore lint/a11y/noLabelWithoutControl: the box is the control
    <label className="flex items-center gap-2.5 rounded-md px-1 py-1 hover:bg-surface-2 dark:hover:bg-surface-3">
      <Checkbox checked={isPartly ? "mixed" : isChosen} onChange={onChange} />
      {datastore && <DatastoreIcon datastore={datastore} className="text-text-tertiary" />}
      <span className="min-w-0 flex-1 truncate">{label}</span>
    </label>
  );
}

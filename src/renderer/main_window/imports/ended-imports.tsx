import { menuOf } from "../deeds/menu-of.ts";
import { ThingList } from "../deeds/thing-list.tsx";
import { useDatastores } from "../queries/datastores.ts";
import { useClosedToAssistant } from "../sources/ai-access.ts";
import { EndedImport } from "./ended-import.tsx";
import { datastoreGuidOf, type ImportRun } from "./import-run.ts";

interface EndedImportsProps {
  readonly runs: readonly ImportRun[];
  readonly isOpen: (run: ImportRun) => boolean;
}

/** How imports ended. What can be done with the sources that they have filled can be done here, too. */
export function EndedImports({ runs, isOpen }: EndedImportsProps) {
  const { data: datastores = [] } = useDatastores();
  // The menus tell whether the assistant may read a source.
  useClosedToAssistant();
  const imports = runs.map((run) => {
    const source = datastores.find(({ guid }) => guid === datastoreGuidOf(run));
    return { _id: run.importId, name: source?.name ?? run.datastoreName, run, source };
  });
  return (
    <ThingList
      things={imports}
      menuOf={({ source }) => (source ? menuOf("source", source) : [])}
      menuOfSeveral={(several) =>
        // A source that was brought up to date is there more than once.
        menuOf("sources", [...new Set(several.flatMap(({ source }) => source ?? []))])
      }
    >
      {({ run }) => <EndedImport run={run} isOpen={isOpen(run)} />}
    </ThingList>
  );
}

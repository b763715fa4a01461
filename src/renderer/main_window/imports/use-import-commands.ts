import { CircleStop } from "lucide-react";
import { useStore } from "../bridge/store.ts";
import { useCommands } from "../palette/commands.ts";
import { paletteStore } from "../palette/palette-state.ts";
import { goTo } from "../routing/route.ts";
import { kindOf } from "../sources/datasource-kinds.ts";
import { cancelImport } from "./cancel-import.ts";
import { guideOf } from "./import-guides.ts";
import type { ImportRun } from "./import-run.ts";
import { useImporters } from "./importers.ts";

/** To import something of each kind, and to cancel what runs or waits. */
export function useImportCommands(active: readonly ImportRun[]): void {
  // To list the importers costs the main part a thread.
  const { data: importers = [] } = useImporters({ enabled: useStore(paletteStore) !== null });
  useCommands([
    ...importers.map((importer) => ({
      id: `import-${importer.id}`,
      title: `Import from ${importer.name}`,
      group: "Actions",
      icon: kindOf(importer.id).icon,
      keywords: `add source ${guideOf(importer).brings} ${importer.supportedTypes.join(" ")}`,
      run: () => goTo("/imports/new", { kind: importer.id }),
    })),
    ...active.map(({ importId, datastoreName, datasourceName }) => ({
      id: `cancel-import-${importId}`,
      title: `Cancel the import of “${datastoreName || kindOf(datasourceName).name}”`,
      group: "Actions",
      icon: CircleStop,
      keywords: "stop abort",
      run: () => void cancelImport(importId),
    })),
  ]);
}

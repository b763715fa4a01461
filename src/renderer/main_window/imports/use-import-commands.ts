import { CircleStop } from "lucide-react";
import { useCommands } from "../palette/commands.ts";
import { goTo } from "../routing/route.ts";
import { kindOf } from "../sources/datasource-kinds.ts";
import { cancelImport } from "./cancel-import.ts";
import type { ImportRun } from "./import-run.ts";
import { IMPORTERS } from "./importers.ts";

/** To import something of each kind, and to cancel what runs or waits. */
export function useImportCommands(active: readonly ImportRun[]): void {
  useCommands([
    ...IMPORTERS.map((importer) => ({
      id: `import-${importer.id}`,
      title: `Import from ${importer.name}`,
      group: "Actions",
      icon: kindOf(importer.id).icon,
      keywords: `add source ${importer.guide.brings} ${importer.supportedTypes.join(" ")}`,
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

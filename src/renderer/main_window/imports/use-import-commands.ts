/*
 * Fills the command palette with what can be done about imports: one command to search the
 * computer, one for each importer, and one to cancel each of the first active runs. With 120
 * active runs, 50 get a command. The ids carry the id of the importer or run, which keeps the
 * commands apart.
 */
import { CircleStop, Search } from "lucide-react";
import { useCommands } from "../palette/commands.ts";
import { goTo } from "../routing/route.ts";
import { kindOf } from "../sources/datasource-kinds.ts";
import { cancelImport } from "./cancel-import.ts";
import { search, useStartScan } from "./found-sources/use-scan.ts";
import type { ImportRun } from "./import-run.ts";
import { IMPORTERS } from "./importers.ts";

/** Thousands can wait: those further down are cancelled in their list. */
const CANCELLED_BY_NAME = 50;

/** To import something of each kind, to find out what there is, and to cancel what runs or waits. */
export function useImportCommands(active: readonly ImportRun[]): void {
  // Hooks work only during rendering, so the starter is fetched here and used later, when the
  // command is run.
  const start = useStartScan();
  useCommands([
    {
      id: "search-computer",
      title: "What do I have on this computer?",
      group: "Actions",
      icon: Search,
      keywords: "find discover sources files import",
      // Opens the imports page before the search begins.
      run: () => {
        goTo("/imports");
        search(start);
      },
    },
    ...IMPORTERS.map((importer) => ({
      id: `import-${importer.id}`,
      title: `Import from ${importer.name}`,
      group: "Actions",
      icon: kindOf(importer.id).icon,
      keywords: `add source ${importer.guide.brings} ${importer.supportedTypes.join(" ")}`,
      run: () => goTo("/imports/new", { kind: importer.id }),
    })),
    ...active
      .slice(0, CANCELLED_BY_NAME)
      .map(({ importId, datastoreName, datasourceName }) => ({
        id: `cancel-import-${importId}`,
        title: `Cancel the import of “${datastoreName || kindOf(datasourceName).name}”`,
        group: "Actions",
        icon: CircleStop,
        keywords: "stop abort",
        run: () => void cancelImport(importId),
      })),
  ]);
}

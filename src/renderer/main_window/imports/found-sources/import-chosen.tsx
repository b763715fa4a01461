/*
 * Shows a bar with the number of chosen sources and imports them all on one click. Homes are
 * started one at a time by importHome, then the findings go to the main process in a single
 * request. What has been handed over leaves the shared choice, and the bar vanishes once nothing
 * is left in it.
 */
import { useMutation, useQueryClient } from "@tanstack/react-query";
import {
  SOURCE_DISCOVERY_ENTITY,
  SourceDiscoveryIpcChannel,
} from "../../../../../shared/channels/source-discovery.ts";
import { ask } from "../../bridge/ask.ts";
import { countOf } from "../../formats/numbers.ts";
import { notify } from "../../notifications/notify.ts";
import { Button } from "../../primitives/button.tsx";
import { explainBriefly } from "../../problems/explain-problem.ts";
import { useDatastores } from "../../queries/datastores.ts";
import { QueryFamily } from "../../queries/query-family.ts";
import { useVault } from "../../queries/vault-context.ts";
import { suggestName } from "../suggest-name.ts";
import { chooseNone, useChosenSources } from "./chosen-sources.ts";
import { importHome, nameOfHome } from "./home-row.tsx";

/** Stays in sight while something is chosen. */
export function ImportChosen({ scanId }: { scanId: number }) {
  const { id: vaultId } = useVault();
  const { findingIds, homes, chooseFindings, chooseHomes } = useChosenSources(scanId);
  const datastores = useDatastores().data ?? [];
  const queries = useQueryClient();
  const start = useMutation({
    async mutationFn() {
      // One after the other, and each is unticked as soon as it is handed over. If the second of
      // three fails, the first is no longer chosen, while the other two and all findings stay
      // chosen for another try.
      for (const home of homes) {
        await importHome(home, vaultId, undefined, suggestName(nameOfHome(home), datastores));
        chooseHomes([home], false);
      }
      // With homes alone there is nothing to apply, so no empty selection is sent.
      if (findingIds.length === 0) return;
      const applied = await ask(SourceDiscoveryIpcChannel.APPLY_SELECTION, {
        vaultId,
        scanId,
        selections: findingIds,
        onDriftImportNew: true,
      });
      chooseFindings(findingIds, false);
      // The request can succeed although single findings in it failed, so their count is reported
      // here and not in onError.
      if (applied.failed) {
        notify("error", `${countOf(applied.failed, "import")} could not be started. The list says why.`);
      }
    },
    onError: (error) => notify("error", `The import could not be started. ${explainBriefly(error)}`),
    // Runs after failures too, since some imports may have begun before the error and the list
    // must show their new state.
    onSettled: () =>
      queries.invalidateQueries({ queryKey: [QueryFamily.CONTENT, vaultId, SOURCE_DISCOVERY_ENTITY] }),
  });
  const count = findingIds.length + homes.length;
  if (count === 0) return null;
  return (
    <div className="sticky bottom-3 z-10 mt-3 flex flex-wrap items-center gap-2 rounded-xl border border-border-default bg-surface-0 p-2.5 shadow-floating dark:bg-surface-2">
      <p role="status" className="min-w-36 flex-1 px-1">
        {countOf(count, "source")} chosen
      </p>
      <Button kind="quiet" onClick={chooseNone}>
        Choose none
      </Button>
      <Button kind="primary" busy={start.isPending} onClick={() => start.mutate()}>
        Import {countOf(count, "source")}
      </Button>
    </div>
  );
}

/*
 * Shows up to ten other imports of the source whose report is open, in a table. The rows take two
 * requests: the activity feed gives the ids of the source's events, then fetchOperations gets the
 * operations with these ids. Headings and cells both come from `eventstoreOperationColumns`, which
 * keeps them aligned.
 */
import { useQuery } from "@tanstack/react-query";
import { VaultIpcChannel } from "../../../../shared/channels/vault.ts";
import { ask } from "../bridge/ask.ts";
import { fetchOperations } from "../imports/earlier-imports.ts";
import { Section } from "../primitives/section.tsx";
import { QueryFamily } from "../queries/query-family.ts";
import { useVault } from "../queries/vault-context.ts";
import { useEvaluation } from "./evaluation-context.ts";
import { eventstoreOperationColumns } from "./eventstore-operation-columns.tsx";

const MOST_SHOWN = 10;

/** The latest other imports of the same source. */
export function OtherImports() {
  // Until a first answer is there, or if it fails, `data` is undefined; the empty default then
  // hides the whole section.
  const { data: operations = [] } = useOtherImports();
  if (operations.length === 0) return null;
  return (
    <Section title="Other imports of this source">
      <div className="overflow-x-auto">
        <table className="w-full text-left">
          <thead className="text-xs text-text-tertiary">
            <tr>
              {eventstoreOperationColumns.map(({ title }) => (
                <th key={title} scope="col" className="border-b border-border-subtle py-2 pr-4 font-medium">
                  {title}
                </th>
              ))}
            </tr>
          </thead>
          <tbody>
            {operations.map((operation) => (
              <tr key={operation._id}>
                {eventstoreOperationColumns.map(({ title, render }) => (
                  <td key={title} className="border-b border-border-subtle py-2 pr-4">
                    {render(operation)}
                  </td>
                ))}
              </tr>
            ))}
          </tbody>
        </table>
      </div>
    </Section>
  );
}

function useOtherImports() {
  const { id: vaultId } = useVault();
  const { datastoreGuid, importId } = useEvaluation().report;
  // The import is part of the key because the result leaves it out: two reports of one source need
  // different lists.
  return useQuery({
    queryKey: [QueryFamily.CONTENT, vaultId, "other-imports", datastoreGuid, importId],
    queryFn: async () => {
      // One more than is shown, as the open import may be among them. Of 11 events with it 10 are
      // left; of 11 without it the second request's limit takes 10.
      const { events } = await ask(VaultIpcChannel.ACTIVITY_FEED, {
        vaultId,
        filters: { datastoreGuid, eventTypes: ["import", "update", "reparse"] },
        pagination: { limit: MOST_SHOWN + 1, offset: 0 },
      });
      const ids = events.map(({ guid }) => guid).filter((guid) => guid !== importId);
      // Nothing to look up, so the second request is spared.
      if (ids.length === 0) return [];
      const filters = [{ field: "_id", operator: "in", value: ids }];
      return (await fetchOperations({ filters, limit: MOST_SHOWN })).data;
    },
  });
}

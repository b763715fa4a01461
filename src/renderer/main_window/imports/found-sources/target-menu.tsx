import { useQuery } from "@tanstack/react-query";
import { SourceDiscoveryIpcChannel } from "../../../../../shared/channels/source-discovery.ts";
import type { ReportedFinding } from "../../../../../shared/source-discovery/discovery-report.ts";
import { ask } from "../../bridge/ask.ts";
import { Button } from "../../primitives/button.tsx";
import { Menu } from "../../primitives/menu.tsx";
import { QueryFamily } from "../../queries/query-family.ts";
import { useVault } from "../../queries/vault-context.ts";
import { nameOfPath } from "../recognise-export.ts";
import { useDiscoveryRequest } from "./use-scan.ts";

type Target = { readonly datastoreGuid: string } | { readonly importAsNew: true };

/** Asks which source a file belongs to that the vault may hold already. */
export function TargetMenu({
  finding: { _id: findingId, datasource, source_path: path },
}: {
  finding: ReportedFinding;
}) {
  const { id: vaultId } = useVault();
  const { data: candidates = [] } = useQuery({
    queryKey: [QueryFamily.CONTENT, vaultId, "source-candidates", datasource, findingId],
    queryFn: () => ask(SourceDiscoveryIpcChannel.LIST_DATASTORE_CANDIDATES, { vaultId, findingId }),
  });
  const choice = useDiscoveryRequest<{ findingId: number; target: Target }>(
    (request) => ask(SourceDiscoveryIpcChannel.SET_FINDING_TARGET, request),
    "That could not be noted.",
  );
  const choose = (target: Target) => choice.mutate({ findingId, target });
  return (
    <Menu
      groups={[
        candidates
          .toSorted((one, other) => Number(other.suggested) - Number(one.suggested))
          .map(({ guid, name, suggested }) => ({
            label: `Update “${name}”${suggested ? ", which holds the same" : ""}`,
            onSelect: () => choose({ datastoreGuid: guid }),
          })),
        [{ label: "Import it as a new source", onSelect: () => choose({ importAsNew: true }) }],
      ]}
    >
      <Button
        size="small"
        busy={choice.isPending}
        aria-label={`Choose what to do with “${nameOfPath(path)}”`}
      >
        Choose…
      </Button>
    </Menu>
  );
}

import { useMutation, useQuery } from "@tanstack/react-query";
import type { EgressConsents } from "../../../../../shared/augmentation/entry-texts.ts";
import { AugmentationIpcChannel } from "../../../../../shared/channels/augmentation.ts";
import { nameTool } from "../../agents/describe-tool.ts";
import { useTools } from "../../agents/use-tools.ts";
import { ask } from "../../bridge/ask.ts";
import { formatDay } from "../../formats/times.ts";
import { nameModel } from "../../models/model-id.ts";
import { nameProvider } from "../../models/model-menu-options.ts";
import { notify } from "../../notifications/notify.ts";
import { Button } from "../../primitives/button.tsx";
import { explainBriefly } from "../../problems/explain-problem.ts";
import { useVault } from "../../queries/vault-context.ts";
import { SettingGroup, SettingRow } from "../setting-list.tsx";

type Consent = EgressConsents["consents"][number];

/** Who may get entries to sum up or translate them. Nothing while that is nobody. */
export function ServicesThatRead() {
  const { id: vaultId } = useVault();
  const { data, refetch } = useQuery({
    queryKey: ["egress-consents", vaultId],
    queryFn: () => ask(AugmentationIpcChannel.LIST_EGRESS_CONSENTS, {}),
    staleTime: 0,
  });
  if (!data || data.consents.length === 0) return null;
  return (
    <SettingGroup
      title="Services that may read entries"
      description="You have allowed them to get the entries of this vault that you or your agents choose."
    >
      {data.consents.map((consent) => (
        <AllowedService
          key={`${consent.actionId} ${consent.modelId}`}
          consent={consent}
          onRevoked={() => void refetch()}
        />
      ))}
    </SettingGroup>
  );
}

interface AllowedServiceProps {
  readonly consent: Consent;
  readonly onRevoked: () => void;
}

function AllowedService({ consent, onRevoked }: AllowedServiceProps) {
  const { actionId, modelId, providerKind, grantedAt } = consent;
  const model = nameModel([], `${providerKind}/${modelId.slice(modelId.indexOf(":") + 1)}`);
  const { data: tools = [] } = useTools();
  const name = nameTool(tools, actionId);
  const revoking = useMutation({
    mutationFn: () => ask(AugmentationIpcChannel.REVOKE_EGRESS_CONSENT, { modelId, actionIds: [actionId] }),
    onSuccess: onRevoked,
    onError: (error) => notify("error", `This could not be taken back. ${explainBriefly(error)}`),
  });
  return (
    <SettingRow label={name} hint={`${nameProvider(providerKind)}, ${model}, since ${formatDay(grantedAt)}`}>
      <Button
        busy={revoking.isPending}
        aria-label={`Have ${model} ask again: ${name}`}
        onClick={() => revoking.mutate()}
      >
        Ask me again
      </Button>
    </SettingRow>
  );
}

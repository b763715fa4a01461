import { queryOptions, useQueries, useQuery, useQueryClient } from "@tanstack/react-query";
import {
  ExternalAgentIpcChannel,
  ExternalAgentRendererChannel,
} from "../../../../shared/channels/external-agent.ts";
import type {
  ExternalRuntimeProbe,
  ExternalRuntimeStatus,
} from "../../../../shared/external-agent/external-runtime-status.ts";
import type {
  ProviderInstance,
  ProviderInstanceInput,
} from "../../../../shared/external-agent/provider-instance.ts";
import { ask } from "../bridge/ask.ts";
import { type PushedEvent, usePushed } from "../bridge/use-pushed.ts";
import { queryClient } from "../queries/query-client.ts";

const FAMILY = "outside-assistants";

export const assistantsQuery = queryOptions({
  queryKey: [FAMILY, "list"],
  queryFn: () => ask<readonly ProviderInstance[]>(ExternalAgentIpcChannel.LIST_INSTANCES, {}),
});

/** The program is started for a moment, if that wasn't done before. */
export const statusQuery = (instanceId: string) =>
  queryOptions({
    queryKey: [FAMILY, "status", instanceId],
    queryFn: () => ask<ExternalRuntimeStatus>(ExternalAgentIpcChannel.GET_STATUS, { instanceId }),
  });

/** The assistants of other makers that can answer in the assistant's place, as they are set up. */
export const useOutsideAssistants = () => useQuery(assistantsQuery);

/** The same for where they may be asked: which of them can answer, the catalogue of models learns by that. */
export function useAskedAssistants(): readonly ProviderInstance[] {
  const { data: assistants = [] } = useOutsideAssistants();
  const enabled = assistants.filter((assistant) => assistant.enabled);
  useQueries({ queries: enabled.map(({ id }) => statusQuery(id)) });
  return enabled;
}

/** Whether one of them could answer now. It stays true when that is found out elsewhere. */
export function useAssistantStatus(instanceId: string, enabled: boolean) {
  const queries = useQueryClient();
  usePushed<PushedEvent<ExternalRuntimeProbe>>(ExternalAgentRendererChannel.RUNTIME_STATUS, ({ data }) =>
    queries.setQueryData(statusQuery(data.instance.id).queryKey, data.status),
  );
  return useQuery({ ...statusQuery(instanceId), enabled });
}

/** Looks at the program anew. */
export async function checkAgain(instanceId: string): Promise<void> {
  const status = await ask<ExternalRuntimeStatus>(ExternalAgentIpcChannel.PROBE_INSTANCE, { instanceId });
  queryClient.setQueryData(statusQuery(instanceId).queryKey, status);
}

/** All that isn't changed stays as it is. */
export async function changeAssistant(
  instance: ProviderInstance,
  changes: Partial<ProviderInstanceInput>,
): Promise<void> {
  const { createdAt: _createdAt, updatedAt: _updatedAt, ...known } = instance;
  const changed = await ask<ProviderInstance>(ExternalAgentIpcChannel.UPSERT_INSTANCE, {
    ...known,
    ...changes,
  });
  queryClient.setQueryData(assistantsQuery.queryKey, (assistants) =>
    assistants?.map((each) => (each.id === changed.id ? changed : each)),
  );
  await queryClient.invalidateQueries(statusQuery(changed.id));
}

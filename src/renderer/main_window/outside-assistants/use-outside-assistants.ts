import { queryOptions, useQueries, useQuery, useQueryClient } from "@tanstack/react-query";
import {
  ExternalAgentIpcChannel,
  ExternalAgentRendererChannel,
} from "../../../../shared/channels/external-agent.ts";
import type { ExternalRuntimeProbe } from "../../../../shared/external-agent/external-runtime-status.ts";
import type {
  ProviderInstance,
  ProviderInstanceInput,
} from "../../../../shared/external-agent/provider-instance.ts";
import type { CatalogModel } from "../../../../shared/models/catalog-model.ts";
import { ask } from "../bridge/ask.ts";
import { type PushedEvent, usePushed } from "../bridge/use-pushed.ts";
import { queryClient } from "../queries/query-client.ts";

const FAMILY = "outside-assistants";

export const assistantsQuery = queryOptions({
  queryKey: [FAMILY, "list"],
  queryFn: () => ask(ExternalAgentIpcChannel.LIST_INSTANCES, {}),
});

/** The program is started for a moment, if that wasn't done before. */
export const statusQuery = (instanceId: string) =>
  queryOptions({
    queryKey: [FAMILY, "status", instanceId],
    queryFn: () => ask(ExternalAgentIpcChannel.GET_STATUS, { instanceId }),
    // Each answer finds out anew, and the main part remembers.
    staleTime: 0,
  });

/** The assistants of other makers that can answer in the assistant's place, as they are set up. */
export const useOutsideAssistants = () => useQuery(assistantsQuery);

interface AskedAssistants {
  readonly assistants: readonly ProviderInstance[];
  /** Whether models of theirs are about to be in the catalogue. */
  readonly haveMore: boolean;
}

/** Those that are on, for where they may be asked. By looking whether they can answer, the catalogue learns of their models. */
export function useAskedAssistants(models: readonly CatalogModel[] = []): AskedAssistants {
  const { data = [], isPending: isListing } = useOutsideAssistants();
  const assistants = data.filter(({ enabled }) => enabled);
  const statuses = useQueries({ queries: assistants.map(({ id }) => statusQuery(id)) });
  const listed = new Set(models.map(({ executionTargetId }) => executionTargetId));
  const haveMore = assistants.some(({ id }, index) => {
    const { isPending, data: status } = statuses[index]!;
    return isPending || (status?.runtimeState === "ready" && !listed.has(id));
  });
  return { assistants, haveMore: isListing || haveMore };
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
  const status = await ask(ExternalAgentIpcChannel.PROBE_INSTANCE, { instanceId });
  queryClient.setQueryData(statusQuery(instanceId).queryKey, status);
}

/** All that isn't changed stays as it is. */
export async function changeAssistant(
  instance: ProviderInstance,
  changes: Partial<ProviderInstanceInput>,
): Promise<void> {
  const { createdAt: _createdAt, updatedAt: _updatedAt, ...known } = instance;
  const changed = await ask(ExternalAgentIpcChannel.UPSERT_INSTANCE, { ...known, ...changes });
  queryClient.setQueryData(assistantsQuery.queryKey, (assistants) =>
    assistants?.map((each) => (each.id === changed.id ? changed : each)),
  );
  // What is known was true of the program as it was set up before.
  void queryClient.resetQueries(statusQuery(changed.id));
}

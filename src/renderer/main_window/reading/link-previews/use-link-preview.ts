/*
 * Joins reading the stored preview of a page with fetching a new one. The query and the mutation
 * share one key, so a fetched preview shows wherever the same address is read, without another
 * question to the vault.
 */
import { useMutation, useQuery } from "@tanstack/react-query";
import { LINK_PREVIEWS_ENTITY, LinkPreviewIpcChannel } from "../../../../../shared/channels/link-previews.ts";
import { ask } from "../../bridge/ask.ts";
import { notify } from "../../notifications/notify.ts";
import { explainBriefly } from "../../problems/explain-problem.ts";
import { queryClient } from "../../queries/query-client.ts";
import { QueryFamily } from "../../queries/query-family.ts";
import { useVault } from "../../queries/vault-context.ts";

/** What the vault knows of a web page. Only `fetchPage` asks the site. */
export function useLinkPreview(sourceUrl: string) {
  const { id: vaultId } = useVault();
  const queryKey = [QueryFamily.CONTENT, vaultId, LINK_PREVIEWS_ENTITY, sourceUrl];
  const { data: preview, isPending } = useQuery({
    queryKey,
    queryFn: async () => (await ask(LinkPreviewIpcChannel.GET, { vaultId, sourceUrl })).preview,
  });
  // A failure only notifies: the preview in the cache stays as it was.
  const { mutate: fetchPage, ...fetching } = useMutation({
    mutationFn: () => ask(LinkPreviewIpcChannel.GENERATE, { vaultId, sourceUrl, refresh: true }),
    onSuccess: (made) => queryClient.setQueryData(queryKey, made.preview),
    onError: (error) => notify("error", `The preview could not be made. ${explainBriefly(error)}`),
  });
  // `isFetching` and `isIdle` belong to the component that calls the hook, while `preview` is
  // shared through the cache.
  return { preview, isPending, fetchPage, isFetching: fetching.isPending, isIdle: fetching.isIdle };
}

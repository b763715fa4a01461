import { type UseQueryResult, useMutation, useQuery, useQueryClient } from "@tanstack/react-query";
import {
  ModelCatalogIpcChannel,
  ModelCatalogRendererChannel,
} from "../../../../shared/channels/model-catalog.ts";
import type {
  AvailableCatalogModel,
  CustomCatalogModel,
  ModelCatalogCuration,
} from "../../../../shared/models/model-catalog-curation.ts";
import { ask } from "../bridge/ask.ts";
import { usePushed } from "../bridge/use-pushed.ts";
import { notify } from "../notifications/notify.ts";
import { explainBriefly } from "../problems/explain-problem.ts";
import { useAccount } from "../queries/account.ts";
import { switchModel } from "./switch-model.ts";

export interface ModelCatalog {
  readonly models: readonly AvailableCatalogModel[];
  readonly curation: ModelCatalogCuration;
}

export interface ModelCatalogAccess extends Pick<UseQueryResult<ModelCatalog>, "data" | "error" | "refetch"> {
  /** At once, and back if that can't be stored. */
  readonly setEnabled: (model: AvailableCatalogModel, isEnabled: boolean) => void;
  readonly addCustom: (model: CustomCatalogModel) => Promise<unknown>;
  readonly removeCustom: (model: CustomCatalogModel) => Promise<unknown>;
  /** Has everybody who offers models asked anew. */
  readonly refresh: () => Promise<unknown>;
}

const FAMILY = "model-catalog";

/** All models that the user could pick, with their choices. It stays true while keys, servers and choices change. */
export function useModelCatalog(): ModelCatalogAccess {
  const { id: userId } = useAccount().user;
  const queries = useQueryClient();
  const queryKey = [FAMILY, userId];
  const isChanging = () => queries.isMutating({ mutationKey: queryKey }) > 0;
  const fetchAnew = () => queries.invalidateQueries({ queryKey });
  // What comes in between two changes doesn't know of the later one yet.
  usePushed(ModelCatalogRendererChannel.UPDATED, () => void (isChanging() || fetchAnew()));
  const { data, error, refetch } = useQuery({
    queryKey,
    queryFn: () => ask(ModelCatalogIpcChannel.GET_AVAILABLE, { userId }),
    // Nobody has heard of changes while no models were shown.
    staleTime: 0,
  });
  const change = useMutation({
    mutationKey: queryKey,
    mutationFn: ({ userEnabled, userDisabled }: ModelCatalogCuration) =>
      ask(ModelCatalogIpcChannel.SET_CURATION, { userId, userEnabled, userDisabled }),
    onError: (failure) => notify("error", `The choice could not be saved. ${explainBriefly(failure)}`),
    // This one still counts.
    onSettled: () => (queries.isMutating({ mutationKey: queryKey }) > 1 ? undefined : fetchAnew()),
  });
  const setEnabled = (model: AvailableCatalogModel, isEnabled: boolean) => {
    const shown = queries.getQueryData<ModelCatalog>(queryKey);
    if (!shown) return;
    const changed = switchModel(shown, model, isEnabled);
    void queries.cancelQueries({ queryKey });
    queries.setQueryData(queryKey, changed);
    change.mutate(changed.curation);
  };
  const { ADD_CUSTOM, REMOVE_CUSTOM, REFRESH } = ModelCatalogIpcChannel;
  return {
    data,
    error,
    refetch,
    setEnabled,
    addCustom: (model) => ask(ADD_CUSTOM, { userId, ...model }),
    removeCustom: ({ runtime, providerModelId }) => ask(REMOVE_CUSTOM, { userId, runtime, providerModelId }),
    refresh: () => ask(REFRESH),
  };
}

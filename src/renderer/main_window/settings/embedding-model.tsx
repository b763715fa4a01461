import { useMutation, useQuery, useQueryClient } from "@tanstack/react-query";
import { FilesystemIpcChannel, type ModelFileAnswer } from "../../../../shared/channels/filesystem.ts";
import { SettingsIpcChannel } from "../../../../shared/channels/settings.ts";
import type { UserSettingsInfo } from "../../../main/database/storage/settings-storage.ts";
import type { LocalLlamaStatusSnapshot } from "../../../main/services/embeddings/local-llama-status-store.ts";
import { ask, askToDo } from "../bridge/ask.ts";
import { useStore } from "../bridge/store.ts";
import { formatBytes } from "../formats/numbers.ts";
import { notify } from "../notifications/notify.ts";
import { Button } from "../primitives/button.tsx";
import { Switch } from "../primitives/switch.tsx";
import { explainBriefly } from "../problems/explain-problem.ts";
import { useAccount } from "../queries/account.ts";
import { featureFlags } from "../queries/feature-flags.ts";
import { SettingRow } from "./setting-list.tsx";

const { GET_EMBEDDING_STATUS, CLEAR_EMBEDDING_STATUS, SELECT_AND_SAVE_EMBEDDING_MODEL } =
  FilesystemIpcChannel;
const FLAG = "local-embedding-enabled";
const FILE_PREFERENCE = "local-embedding-model-path";
const STATUS_KEY = ["embedding-model"];
const STATUS_INTERVAL_MS = 5_000;

/** The model on this computer that turns texts into numbers, how it fares, and its file. */
export function EmbeddingModel() {
  const { id: userId } = useAccount().user;
  const isOn = useStore(featureFlags)[FLAG] === true;
  const queries = useQueryClient();
  const { data: status } = useQuery({
    queryKey: STATUS_KEY,
    queryFn: async () => (await ask<{ status: LocalLlamaStatusSnapshot }>(GET_EMBEDDING_STATUS)).status,
    refetchInterval: STATUS_INTERVAL_MS,
  });
  // It tells of a model that isn't used any more.
  const forgetStatus = async () => {
    await ask(CLEAR_EMBEDDING_STATUS);
    await queries.invalidateQueries({ queryKey: STATUS_KEY });
  };
  const change = useMutation({
    mutationFn: async (value: boolean) => {
      await askToDo(SettingsIpcChannel.SET_FEATURE_FLAG, { userId, flag: FLAG, value });
      if (!value) await forgetStatus();
    },
    onError: (error) => notify("error", `The setting could not be changed. ${explainBriefly(error)}`),
  });
  return (
    <>
      <div>
        <Switch
          label="Local model for embeddings"
          hint={status && describeModel(status)}
          checked={change.isPending ? change.variables : isOn}
          onChange={change.mutate}
        />
      </div>
      {isOn && <ModelFile userId={userId} onChange={forgetStatus} />}
    </>
  );
}

function ModelFile({ userId, onChange }: { userId: string; onChange: () => Promise<void> }) {
  const { data: path, refetch } = useQuery({
    queryKey: [...STATUS_KEY, "file"],
    queryFn: async () => {
      const request = { userId };
      const { settings } = await ask<{ settings: UserSettingsInfo | null }>(
        SettingsIpcChannel.GET_USER_SETTINGS,
        request,
      );
      return String(settings?.preferences[FILE_PREFERENCE] ?? "");
    },
  });
  const choice = useMutation({
    mutationFn: async () => {
      const { ok, error } = await ask<ModelFileAnswer>(SELECT_AND_SAVE_EMBEDDING_MODEL, { userId });
      if (error) notify("error", explainRefusal(error));
      if (ok) await Promise.all([onChange(), refetch()]);
    },
    onError: (error) => notify("error", `No file could be chosen. ${explainBriefly(error)}`),
  });
  return (
    <SettingRow label="Model file" hint={path || "Choose a file in the GGUF format."}>
      <Button busy={choice.isPending} onClick={() => choice.mutate()}>
        Choose file
      </Button>
    </SettingRow>
  );
}

/** Whatever isn't about saving or asking is wrong with the file. */
const explainRefusal = (reason: string): string =>
  /^(dialog|persist) failed$|^missing userId$/.test(reason)
    ? "The file could not be chosen. The reason stands in Kestrune’s log."
    : "This file holds no model in the GGUF format. Choose another one.";

function describeModel({ loaded, modelName, lastError, rssBytes }: LocalLlamaStatusSnapshot): string {
  if (lastError) return `It could not be loaded: ${lastError}`;
  if (!loaded) return "Not loaded";
  const memory = rssBytes === null ? "" : `, uses ${formatBytes(rssBytes)} of memory`;
  return `${modelName ?? "Loaded"}${memory}`;
}

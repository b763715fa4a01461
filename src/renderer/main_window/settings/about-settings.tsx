import { useMutation, useQuery } from "@tanstack/react-query";
import { FilesystemIpcChannel } from "../../../../shared/channels/filesystem.ts";
import type { LocalLlamaStatus } from "../../../main/services/embeddings/local-llama-status-store.ts";
import mark from "../assets/mark.svg";
import { ask } from "../bridge/ask.ts";
import { formatBytes } from "../formats/numbers.ts";
import { Button } from "../primitives/button.tsx";
import { useAccount } from "../queries/account.ts";
import { describeUpdate } from "../updates/describe-update.ts";
import { RestartButton } from "../updates/restart-button.tsx";
import { checkForUpdates, useUpdateStatus } from "../updates/update-status.ts";
import { ReleaseNotes } from "./release-notes.tsx";
import { SettingGroup, SettingRow, SettingsPage } from "./setting-list.tsx";

const STATUS_INTERVAL_MS = 5_000;

export function AboutSettings() {
  const { version } = useAccount();
  return (
    <SettingsPage title="About">
      <div className="flex items-center gap-4">
        <img src={mark} alt="" className="size-12" />
        <div>
          <p className="text-lg font-semibold">Kestrune</p>
          <p className="select-text text-text-secondary">Version {version}</p>
        </div>
      </div>
      <SettingGroup>
        <UpdateRow />
        <ReleaseNotes />
        <EmbeddingModelRow />
      </SettingGroup>
    </SettingsPage>
  );
}

function UpdateRow() {
  const status = useUpdateStatus();
  const check = useMutation({ mutationFn: checkForUpdates });
  const isBusy = check.isPending || status.phase === "checking" || status.phase === "downloading";
  return (
    <SettingRow label="Updates" hint={<span role="status">{describeUpdate(status)}</span>}>
      {status.phase === "ready" && <RestartButton kind="primary" />}
      <Button busy={isBusy} onClick={() => check.mutate()}>
        Look for updates
      </Button>
    </SettingRow>
  );
}

/** The model that finds texts by their meaning, if one runs on this computer. */
function EmbeddingModelRow() {
  const { data: status } = useQuery({
    queryKey: ["embedding-model"],
    queryFn: async () =>
      (await ask<{ status: LocalLlamaStatus }>(FilesystemIpcChannel.GET_EMBEDDING_STATUS)).status,
    refetchInterval: STATUS_INTERVAL_MS,
  });
  return <SettingRow label="Local model for embeddings" hint={status && describeModel(status)} />;
}

function describeModel({ loaded, modelName, lastError, rssBytes }: LocalLlamaStatus): string {
  if (lastError) return `It could not be loaded: ${lastError}`;
  if (!loaded) return "Not loaded";
  const memory = rssBytes === null ? "" : `, uses ${formatBytes(rssBytes)} of memory`;
  return `${modelName ?? "Loaded"}${memory}`;
}

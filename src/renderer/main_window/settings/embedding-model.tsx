/*
 * Shows a settings row with the state of the local embedding model and a button to its own page.
 * One feature flag decides both whether the row is drawn and whether the main process is asked at
 * all. The snapshot that comes back at each poll is turned into a single line of text by
 * describeModel.
 */
import { useQuery } from "@tanstack/react-query";
import { FilesystemIpcChannel } from "../../../../shared/channels/filesystem.ts";
import { formatBytes } from "../../../../shared/format-bytes.ts";
import type { LocalLlamaStatusSnapshot } from "../../../main/services/embeddings/local-llama-status-store.ts";
import { ask } from "../bridge/ask.ts";
import { useStore } from "../bridge/store.ts";
import { Button } from "../primitives/button.tsx";
import { featureFlags } from "../queries/feature-flags.ts";
import { goTo } from "../routing/route.ts";
import { SettingRow } from "./setting-list.tsx";

const STATUS_INTERVAL_MS = 5_000;

/** How the model on this computer fares that reads texts for the search by meaning. Nothing while there is none. */
export function EmbeddingModel() {
  const isOn = useStore(featureFlags)["local-embedding-enabled"] === true;
  const { data: status } = useQuery({
    queryKey: ["embedding-model"],
    queryFn: async () => (await ask(FilesystemIpcChannel.GET_EMBEDDING_STATUS)).status,
    enabled: isOn,
    refetchInterval: STATUS_INTERVAL_MS,
  });
  // This return has to stay below the hooks, because React needs the same hooks to run in each
  // render, whether the flag is on or off.
  if (!isOn) return null;
  return (
    <SettingRow label="Model for the search by meaning" hint={status && describeModel(status)}>
      <Button onClick={() => goTo("/settings/meaning")}>Settings</Button>
    </SettingRow>
  );
}

function describeModel({ loaded, modelName, lastError, rssBytes }: LocalLlamaStatusSnapshot): string {
  // An error goes first, so a snapshot that has one shows it even if it also says that a model is
  // loaded.
  if (lastError) return `It could not be loaded: ${lastError}`;
  if (!loaded) return "Not loaded";
  // The test is for null and not for falsy, so a measured 0 still gets its memory text.
  const memory = rssBytes === null ? "" : `, uses ${formatBytes(rssBytes)} of memory`;
  return `${modelName ?? "Loaded"}${memory}`;
}

import { useMutation } from "@tanstack/react-query";
import mark from "../assets/mark.svg";
import { Button } from "../primitives/button.tsx";
import { useAccount } from "../queries/account.ts";
import { describeUpdate } from "../updates/describe-update.ts";
import { RestartButton } from "../updates/restart-button.tsx";
import { checkForUpdates, useUpdateStatus } from "../updates/update-status.ts";
import { EmbeddingModel } from "./embedding-model.tsx";
import { GiveFeedback } from "./give-feedback.tsx";
import { ReleaseNotes } from "./release-notes.tsx";
import { SettingGroup, SettingRow, SettingsPage } from "./setting-list.tsx";

export function AboutSettings() {
  const { version, isPackaged } = useAccount();
  return (
    <SettingsPage title="About">
      <div className="flex flex-wrap items-center gap-4">
        <img src={mark} alt="" className="size-12" />
        <div>
          <p className="text-lg font-semibold">Kestrune</p>
          <p className="select-text text-text-secondary">Version {version}</p>
        </div>
      </div>
      <SettingGroup>
        {isPackaged && <UpdateRow />}
        <ReleaseNotes />
        <GiveFeedback />
        <EmbeddingModel />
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

/*
 * Shows who may read the entries for the search by meaning and lets the user change it. One
 * coverage result feeds the whole page: the local model, each cloud service and “Nobody” compare
 * themselves with its model, so that the row in use is marked. How far the sources are read is
 * shown only when there is a model.
 */
import { useState } from "react";
import { Badge } from "../primitives/badge.tsx";
import { Button } from "../primitives/button.tsx";
import { ConfirmDialog } from "../primitives/confirm-dialog.tsx";
import { SkeletonLines } from "../primitives/skeleton.tsx";
import { Problem } from "../problems/problem.tsx";
import { useAccount } from "../queries/account.ts";
import { SettingGroup, SettingRow, SettingsPage } from "../settings/setting-list.tsx";
import { WayBack } from "../settings/way-back.tsx";
import { switchOff } from "./choose-model.ts";
import { CLOUD_SERVICES } from "./cloud-services.ts";
import { LocalModelRow } from "./local-model-row.tsx";
import { ServiceRow } from "./service-row.tsx";
import { SourceCoverage } from "./source-coverage.tsx";
import { useCoverage } from "./use-coverage.ts";

/** Who reads the user's texts for the search by meaning, and how far that is. */
export function MeaningSettings() {
  // Error and coverage are looked at separately. If both are there, the problem stands above the
  // rows instead of replacing them; the skeleton shows only when there is neither.
  const { data: coverage, error, refetch } = useCoverage({ isFollowed: true });
  return (
    <SettingsPage
      title="Search by meaning"
      description="Finds what you mean, also where it is said in other words. For that, a model reads each of your entries once. You decide who does that, and what they get to see."
    >
      <WayBack />
      {error && (
        <Problem
          what="The search by meaning could not be looked at."
          error={error}
          onRetry={() => void refetch()}
        />
      )}
      {!coverage && !error && <SkeletonLines />}
      {coverage && (
        <SettingGroup title="Who reads your entries">
          <LocalModelRow coverage={coverage} />
          {CLOUD_SERVICES.map((service) => (
            <ServiceRow key={service.id} service={service} coverage={coverage} />
          ))}
          <NobodyRow isNow={coverage.model === null} />
        </SettingGroup>
      )}
      {coverage?.model && <SourceCoverage coverage={coverage} />}
    </SettingsPage>
  );
}

/**
 * The choice of having no model, which is in force when the coverage names none; then the button
 * gives way to the badge. Switching off marks the coverage as outdated, and this is how the row
 * learns of the change.
 */
function NobodyRow({ isNow }: { isNow: boolean }) {
  // The switch is a flag that is set for a user, not for a vault.
  const { id: userId } = useAccount().user;
  // Kept apart from isNow, so the dialog stays until it closes itself, even if the coverage
  // changes first.
  const [isAsking, setAsking] = useState(false);
  return (
    <div>
      <SettingRow
        label={
          <span className="flex items-center gap-2">
            Nobody
            {isNow && <Badge>As it is now</Badge>}
          </span>
        }
        hint="Searches find only the words that you type."
      >
        {!isNow && <Button onClick={() => setAsking(true)}>Switch off</Button>}
      </SettingRow>
      {isAsking && (
        <ConfirmDialog
          title="Switch off the search by meaning?"
          consequence="No more entries are read. What is done stays on this computer, so that you can switch it on again without waiting."
          danger={false}
          confirmLabel="Switch off"
          failure="It could not be switched off."
          onConfirm={() => switchOff(userId)}
          onClose={() => setAsking(false)}
        />
      )}
    </div>
  );
}

/*
 * Lists the user's sources with how far each one is read, and lets them be taken in or left out.
 * `SourceCoverage` joins datastores, states and running jobs by the datastore's guid, and works
 * out the overall share from the result. Each row gets its state from there and keeps no copy, so
 * a change shows once new coverage comes in from above.
 */
import { useMutation } from "@tanstack/react-query";
import { useState } from "react";
import { EmbeddingIpcChannel } from "../../../../shared/channels/embeddings.ts";
import type { UiDatastore } from "../../../../shared/data-grid/ui-datastore.ts";
import type {
  EmbeddedSourceState,
  EmbeddingCoverage,
} from "../../../main/services/embeddings/embedding-channel-config.ts";
import { describeJob } from "../activity/jobs/describe-job.ts";
import { findActiveJob, useJobs } from "../activity/jobs/use-jobs.ts";
import { ask } from "../bridge/ask.ts";
import { formatShare } from "../formats/numbers.ts";
import { notify } from "../notifications/notify.ts";
import { Button } from "../primitives/button.tsx";
import { Progress } from "../primitives/progress.tsx";
import { explainBriefly } from "../problems/explain-problem.ts";
import { useReadableDatastores } from "../queries/datastores.ts";
import { useVault } from "../queries/vault-context.ts";
import { SettingGroup, SettingRow } from "../settings/setting-list.tsx";
import { findCloudService } from "./cloud-services.ts";
import { LeaveOutDialog } from "./leave-out-dialog.tsx";
import { shareOf } from "./share-of.ts";

/** How far each source is, and why. */
export function SourceCoverage({ coverage }: { coverage: EmbeddingCoverage }) {
  const { data: datastores = [] } = useReadableDatastores();
  const { data: jobs = [] } = useJobs();
  const states = new Map(coverage.sources.map(({ datastoreGuid, state }) => [datastoreGuid, state]));
  // The order is that of the datastores. One without a state in the coverage is dropped, and `job`
  // is undefined where no job is active.
  const sources = datastores.flatMap((datastore) => {
    const state = states.get(datastore.guid);
    return state ? [{ datastore, state, job: findActiveJob(jobs, datastore.guid) }] : [];
  });
  // Also the case while the datastores still load. Without this, `shareOf` would give 1 for the
  // empty list and the group would claim that all is read.
  if (sources.length === 0) return null;
  const share = shareOf(sources);
  // The share is rounded down, so that 0.999 reads as 0.99 and never as the whole. With 300 blocks
  // embedded and a job halfway through another 100, it is 350 / 400 = 0.875: the text gets 0.87,
  // the bar 87.5.
  return (
    <SettingGroup
      title="Your sources"
      description={
        share === 1
          ? "All is read. What you import later follows by itself."
          : `${formatShare(Math.floor(share * 100) / 100)} is read so far.`
      }
    >
      {share < 1 && (
        <div>
          <Progress label="Read so far" value={share * 100} />
        </div>
      )}
      {sources.map(({ datastore, state, job }) => (
        <SourceRow
          key={datastore.guid}
          datastore={datastore}
          state={state}
          progress={job && describeJob(job, coverage).summary}
          maker={findCloudService(coverage.model?.provider)?.maker ?? ""}
        />
      ))}
    </SettingGroup>
  );
}

interface SourceRowProps {
  readonly datastore: UiDatastore;
  readonly state: EmbeddedSourceState;
  /** Of its job, while it has one. */
  readonly progress: string | undefined;
  /** Who gets the texts. */
  readonly maker: string;
}

function SourceRow({ datastore, state, progress, maker }: SourceRowProps) {
  const { id: vaultId } = useVault();
  const [isLeaving, setLeaving] = useState(false);
  // Serves both “Try again” and “Take in”, since a failed source is read anew by including it once
  // more. On failure the row stays as it was and only the notice tells of it.
  const include = useMutation({
    mutationFn: () =>
      ask(EmbeddingIpcChannel.INCLUDE_SOURCE, { vaultId, datastoreGuid: datastore.guid, isIncluded: true }),
    onError: (error) => notify("error", `“${datastore.name}” is not read. ${explainBriefly(error)}`),
  });
  // Built on each render because two of the hints depend on props. The type asks for a hint for
  // each state, so a new state doesn't compile until it has one here. `progress` counts only for
  // "in-progress"; without a job, such a source is said to wait.
  const hints: Readonly<Record<EmbeddedSourceState, string>> = {
    embedded: "Can be found by meaning",
    "in-progress": progress ?? "Waits for its turn",
    "to-do": "Waits for its turn",
    failed: "Some of it could not be read.",
    "left-out": "Left out. Found by its words only.",
    "kept-from-ai": `Kept from the assistant, so it isn’t sent to ${maker} either.`,
  };
  // A failed source has two buttons, “Try again” and “Leave out”; one left out has only “Take in”;
  // one kept from the assistant has none. Taking in happens at once, while leaving out goes
  // through a dialog first.
  return (
    <div>
      <SettingRow label={datastore.name} hint={hints[state]}>
        {state === "failed" && (
          <Button size="small" busy={include.isPending} onClick={() => include.mutate()}>
            Try again
          </Button>
        )}
        {state === "left-out" ? (
          <Button
            size="small"
            aria-label={`Take “${datastore.name}” in`}
            busy={include.isPending}
            onClick={() => include.mutate()}
          >
            Take in
          </Button>
        ) : (
          state !== "kept-from-ai" && (
            <Button
              size="small"
              kind="quiet"
              aria-label={`Leave “${datastore.name}” out`}
              onClick={() => setLeaving(true)}
            >
              Leave out
            </Button>
          )
        )}
      </SettingRow>
      {isLeaving && <LeaveOutDialog source={datastore} onClose={() => setLeaving(false)} />}
    </div>
  );
}
